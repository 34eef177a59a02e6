// The choices and instructions for asking a vision model which prompt would reproduce a picture.

export const STYLE_OPTIONS = [
  { value: 'general', label: '通用描述' },
  { value: 'sd_phrase', label: 'SD 短语' },
  { value: 'sd_tag', label: 'SD 标签' },
  { value: 'mj', label: 'Midjourney' },
  { value: 'danbooru', label: 'Danbooru' },
];

/**
 * The values are the second half of the keys in `SYSTEM_PROMPTS`. A value without matching keys
 * raises no error: the lookup quietly falls back to `GENERAL_CN`.
 */
export const LANG_OPTIONS = [
  { value: 'cn', label: '中文' },
  { value: 'en', label: '英文' },
];

/**
 * For these styles the lookup uses the `_en` key whatever the language. A style listed here needs
 * an `_en` entry in `SYSTEM_PROMPTS`; one taken off the list needs a `_cn` entry as well, or a
 * Chinese request gets `GENERAL_CN`.
 */
const EN_ONLY_STYLES = ['sd_tag', 'danbooru'];

/**
 * Also the fallback for unknown combinations. As in the other templates, line breaks and blank
 * lines belong to the text, and `isPresetText` compares them too: after a change here, a copy of
 * the earlier wording counts as edited.
 */
const GENERAL_CN = `你是图像提示词反推专家，擅长把一张图片还原成文生图模型能读懂的描述。请仔细观察图片，写出能够重现它的中文提示词。

写法：
- 用连贯的句子依次交代：主体（是什么、数量、外貌、动作与神情），所处的场景，画面风格与媒介（摄影、油画、三维渲染、扁平插画等），材质与质感，视角与构图，光线与色调。
- 只写看得见的内容，用词具体：写“磨砂白瓷杯”，不写“漂亮的杯子”。不猜测、不评价，不用“可能”“似乎”。
- 画面里有清晰的文字时，用引号照录，并说明它的位置和字体特征。
- 篇幅随画面而定：单个物体或图标一两句就够，元素丰富的场景要写得详尽，没有固定字数。

只输出提示词本身，不加标题、解释和任何格式标记。`;

/**
 * Follows the same rules as `GENERAL_CN`, so a change to one usually concerns both. The language
 * of the answer is asked for in the text itself, here by "write the English prompt".
 */
const GENERAL_EN = `You are an expert at reverse-engineering prompts for text-to-image models. Study the image closely and write the English prompt that would reproduce it.

How to write it:
- Describe in flowing sentences, in this order: the subject (what it is, how many, appearance, pose and expression), the setting, the style and medium (photograph, oil painting, 3D render, flat illustration and so on), materials and textures, viewpoint and composition, light and colour.
- State only what can be seen, in concrete words: "a matte white porcelain cup", not "a beautiful cup". No guesses, no opinions, no "seems" or "might be".
- Quote any legible text in the image exactly, and say where it stands and how it is lettered.
- Let the image set the length: a sentence or two for a single object or an icon, a thorough description for a rich scene. There is no fixed word count.

Output only the prompt itself, without a title, explanations or markup.`;

/**
 * Asks for Chinese phrases but for English commas between them, and for a single line without a
 * negative prompt, so that the reply is the prompt and nothing else.
 */
const SD_PHRASE_CN = `你是 Stable Diffusion 与 Flux 的提示词反推专家。请仔细观察图片，把它拆解成一串中文短语，让模型据此重现画面。

写法：
- 短语之间用英文逗号分隔，每个短语只说一件事，不写完整的句子。
- 按这个顺序排列，越重要的越靠前：主体及其特征，场景与背景，艺术风格与媒介，材质与质感，光影与色调，镜头与构图，画质修饰。
- 用词具体，例如“侧逆光, 浅景深, 釉面高光”；画质修饰只选与画面相符的两三个，例如“细节清晰, 高分辨率”。
- 同一个意思只说一次；看不见的内容不写。
- 短语数量随画面而定：简单的画面十个以内，复杂的画面可以多写。

只输出这一行提示词，不加编号、解释和反向提示词。`;

/**
 * Sets a length of two to eight words for a phrase, a limit that the Chinese text does not have.
 * This keeps phrases apart from the tags of `SD_TAG_EN`, which stop at three words.
 */
const SD_PHRASE_EN = `You are an expert at reverse-engineering prompts for Stable Diffusion and Flux. Study the image closely and break it down into a line of short English phrases from which the model can rebuild it.

How to write it:
- Separate the phrases with commas. Each one is natural language, two to eight words long, and says one thing: "steam rising from a clay teapot", not a bare keyword and not a full sentence.
- Put what matters most first: the subject and its features, the scene and background, the artistic style and medium, materials and textures, lighting and colour mood, lens and composition, and last two or three quality modifiers that suit the image, such as "sharp focus" or "fine surface detail".
- Say each thing once, and only what can be seen.
- Match the number of phrases to the image: fewer than ten for a simple one, more for a complex one.

Output only that one line, without numbering, explanations or a negative prompt.`;

/**
 * Has no Chinese counterpart, which is why `sd_tag` stands in `EN_ONLY_STYLES`. Words inside a tag
 * are separated by spaces here, unlike in `DANBOORU_EN`.
 */
const SD_TAG_EN = `You are an expert at reverse-engineering tag prompts for Stable Diffusion. Study the image closely and turn it into a list of English tags that would reproduce it.

How to write it:
- Separate the tags with commas. Each tag is a single word or a compact compound of up to three words, in lower case: "teapot", "celadon glaze", "rim light".
- Order them by weight: subject tags, then scene and background, then style and medium, then lighting, colour and camera, then quality tags such as "masterpiece", "best quality", "highly detailed".
- Tag only what is visible, and never the same idea twice. Leave out articles, sentences, weights in brackets and model names.
- Match the number of tags to the image: about 10 for a plain subject, up to 40 for a crowded scene.

Output only the tags on one line, nothing before or after them.`;

/**
 * The parameters must end the prompt, and `--niji 6` takes the place of `--v 7`. A realistic
 * photograph in landscape format could thus end in `--ar 3:2 --v 7 --style raw`.
 */
const MJ_CN = `你是 Midjourney 提示词反推专家。请仔细观察图片，写出一条能在 Midjourney 中重现它的中文提示词。

写法：
- 先用简练而有画面感的文字描述：主体，场景细节，艺术风格与氛围，光线，视角与构图。重点放在最前面；风格用明确的说法，例如“胶片摄影”“浮世绘版画”“等距三维插画”。
- 描述写成一段，用逗号连接，不分行，不写“请生成”之类的指令。
- 篇幅随画面而定：简单的画面一句话，复杂的画面也只保留决定观感的细节。
- 末尾空一格，接上由图片推断的参数：按图片的长宽比写 --ar（例如 --ar 3:2），再写版本 --v 7；动漫画面改用 --niji 6；写实照片加 --style raw；需要时用 --s 调整风格化程度。参数之后不再有任何文字。

只输出这一条提示词，不加 /imagine、引号和解释。`;

/**
 * Names the same parameters and versions as `MJ_CN`; a change of version has to be made in both
 * texts.
 */
const MJ_EN = `You are an expert at reverse-engineering Midjourney prompts. Study the image closely and write one English prompt that would reproduce it in Midjourney.

How to write it:
- Begin with a compact, vivid description: subject, details of the scene, artistic style and mood, lighting, viewpoint and composition. Lead with what matters most, and name the style plainly, for example "35mm film photograph", "ukiyo-e woodblock print" or "isometric 3D illustration".
- Keep it to one paragraph joined by commas, without instructions such as "create an image of".
- Match the length to the image: one clause for a simple picture; for a complex one only the details that shape its look.
- End with a space and the parameters that the image suggests: --ar with its aspect ratio (such as --ar 3:2), then --v 7; for anime use --niji 6 instead; for realistic photographs add --style raw; where it helps, set --s for the amount of stylisation. Nothing follows the parameters.

Output only this one prompt, without /imagine, quotation marks or explanations.`;

/**
 * Asks for underscores within a tag and commas between tags, as in `long_hair, school_uniform`.
 * Pictures without people get their own opening tag, since the order of description otherwise
 * begins with the subjects.
 */
const DANBOORU_EN = `You are an expert at reverse-engineering Danbooru tag prompts for anime image models. Study the image closely and list the English tags under which it would be filed on Danbooru.

How to write it:
- Use established Danbooru tags in their standard form: lower case, words joined by underscores, tags separated by commas, for example "1girl, solo, long_hair, school_uniform, looking_at_viewer".
- Go through the image in this order: number and kind of subjects; hair, eyes and body; clothing and accessories; pose and action; expression and gaze; objects; background and setting; framing and viewpoint; lighting, colours and style.
- For images without people start with "no_humans" and tag the objects and the scenery in the same way.
- Prefer the specific tag ("pleated_skirt") to the general one ("skirt"). Tag only what is visible; do not guess names of characters, series or artists.
- Match the number of tags to the image: about 15 for a simple portrait, up to 50 for a detailed scene.

Output only the tags on one line, nothing before or after them.`;

/**
 * Keys are a style and a language joined by an underscore. Styles may contain underscores
 * themselves, as in `sd_tag_en`, because keys are put together and not taken apart again. The
 * values also serve `isPresetText` as the list of known instructions, so a text added here is
 * recognised there without further work.
 */
const SYSTEM_PROMPTS = new Map([
  ['general_cn', GENERAL_CN],
  ['general_en', GENERAL_EN],
  ['sd_phrase_cn', SD_PHRASE_CN],
  ['sd_phrase_en', SD_PHRASE_EN],
  ['sd_tag_en', SD_TAG_EN],
  ['mj_cn', MJ_CN],
  ['mj_en', MJ_EN],
  ['danbooru_en', DANBOORU_EN],
]);

/** Tags exist in English alone. */
export function isEnOnly(style: string) {
  // The match is exact. An unknown style gives `false`, so its key is built with the requested
  // language.
  return EN_ONLY_STYLES.includes(style);
}

export function getSystemPrompt(style: string, language: string) {
  // `danbooru` with `cn` becomes `danbooru_en`, and `mj` with `cn` becomes `mj_cn`. `unknown` with
  // `en` finds no entry and yields the Chinese `GENERAL_CN`, although English was asked for.
  return SYSTEM_PROMPTS.get(`${style}_${isEnOnly(style) ? 'en' : language}`) ?? GENERAL_CN;
}

export function getUserPrompt(language: string) {
  // Anything but `cn` gives the English sentence. The style plays no part, so `cn` gives the
  // Chinese one even beside an English-only instruction.
  return language === 'cn' ? '请为这张图片生成提示词。' : 'Please generate a prompt for this image.';
}

/** Tells an untouched instruction from one that the user has edited. */
export function isPresetText(text: string) {
  // Compares whole texts, so one added space makes a text count as edited. It matches any preset,
  // not just that of the style and language in use.
  return [...SYSTEM_PROMPTS.values()].includes(text);
}
