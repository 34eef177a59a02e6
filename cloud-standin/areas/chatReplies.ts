// What the chat models answer. They know the application's own requests and give each what it asks for.
import { describePicture } from '../files/pictures';
import { isRecord } from '../http/fields';

export interface ChatMessage {
  role: string;
  content?: string | { type: string; text?: string; image_url?: { url: string } }[] | null;
}

export interface ChatRequest {
  messages: ChatMessage[];
  /** Names of the tools on offer. */
  tools: string[];
}

export interface ToolCall {
  name: string;
  /** JSON, as models write it. */
  arguments: string;
}

export interface ChatReply {
  content: string;
  toolCalls: ToolCall[];
  /** Between the events of a stream. */
  gapMs?: number;
}

/**
 * Parts without text, such as pictures, leave empty lines, and the trim removes those at the ends.
 * Content that is a plain string comes back untrimmed.
 */
export function textOf(message: ChatMessage | undefined): string {
  const content = message?.content ?? '';
  return typeof content === 'string'
    ? content
    : content
        .map((part) => part.text ?? '')
        .join('\n')
        .trim();
}

/**
 * All system messages are joined, so the searches for key phrases do not depend on which of them
 * holds the phrase.
 */
const systemOf = (messages: ChatMessage[]): string =>
  messages
    .filter(({ role }) => role === 'system')
    .map(textOf)
    .join('\n');

/** What the application asks for in the background of a chat. */
export function askedNote(messages: ChatMessage[]): 'title' | 'summary' | undefined {
  const system = systemOf(messages);
  if (system.includes('起一个简短的中文标题')) return 'title';
  return system.includes('对话摘要助手') ? 'summary' : undefined;
}

function pictureOf(message: ChatMessage | undefined): Buffer | undefined {
  const parts = Array.isArray(message?.content) ? message.content : [];
  const url = parts.find((part) => part.type === 'image_url')?.image_url?.url;
  // Only a base64 data URL yields bytes. With any other address the result is undefined, and
  // `replyTo` goes on as if there were no picture.
  const base64 = /^data:[^,]*;base64,(.*)$/s.exec(url ?? '')?.[1];
  return base64 === undefined ? undefined : Buffer.from(base64, 'base64');
}

const say = (content: string): ChatReply => ({ content, toolCalls: [] });
const sayJson = (value: unknown): ChatReply => say(JSON.stringify(value));

/** `/tool <name> <JSON arguments>` on a line of its own makes the model call that tool. */
function askedToolCall(text: string, tools: string[]): ToolCall | undefined {
  // The `m` flag lets the command start on any line, while the last group runs on to the end of
  // the whole text, so the arguments may span several lines.
  const match = /^\/tool\s+(\S+)\s*([\s\S]*)$/m.exec(text);
  // A tool that is not on offer makes no call, and the message is answered like any other text.
  if (!match?.[1] || !tools.includes(match[1])) return undefined;
  const rest = match[2]?.trim() || '{}';
  // Tries everything after the name first, then its first line alone. `/tool find {"q":"x"}`
  // followed by a line of prose fails as a whole but succeeds with the first line. Arguments that
  // fit neither way make no call.
  const json = [rest, rest.split('\n')[0] ?? ''].find((candidate) => {
    try {
      return isRecord(JSON.parse(candidate));
    } catch {
      return false;
    }
  });
  return json === undefined ? undefined : { name: match[1], arguments: json };
}

const VIEWS = ['全景展示整体氛围', '中景突出主体动作', '近景刻画材质细节', '俯视角度展现布局', '逆光剪影，轮廓分明'];
const LIGHTS = ['柔和的晨光', '明亮的正午阳光', '金色的夕阳', '静谧的月光'];
/** More would not fit into the length that the canvas asks for, and it fills in what is missing. */
const MAX_PLANNED_ITEMS = 8;

function scenePrompt(text: string, index: number): string {
  // The light changes only after all five views were used: index 7 takes the third view and the
  // second light. The pairs repeat after 20.
  const light = LIGHTS[Math.floor(index / VIEWS.length) % LIGHTS.length];
  return `${shorten(text, 80)}，${VIEWS[index % VIEWS.length]}，${light}，画面干净，细节清晰`;
}

function shorten(text: string, length: number): string {
  const line = text.replace(/\s+/g, ' ').trim();
  // The ellipsis comes on top of `length`, so a shortened text is one character longer than that.
  return line.length > length ? `${line.slice(0, length)}…` : line;
}

/** The number that a request names, such as "恰好 3 条". */
function askedCount(text: string, pattern: RegExp, standard: number): number {
  return Number(pattern.exec(text)?.[1] ?? standard);
}

function canvasPlan(demand: string): object {
  // The wish ends at the first blank line. The line breaks added to the demand let the pattern
  // match when nothing follows the wish; without the heading, the whole demand is the wish.
  const wish = /用户需求与上游文本：\s*([\s\S]*?)\n\s*\n/.exec(`${demand}\n\n`)?.[1] ?? demand;
  const product = /参考图产品类型：(.+)/.exec(demand) ?? /产品是([^，。]+)/.exec(wish);
  // A run of two or more X in the product's name is a blank to fill in, so it is replaced with
  // words for the product in the reference picture.
  const subject = product?.[1]?.replace(/X{2,}/, '参考图中的产品') ?? wish;
  // A group that the demand gives no number for gets 0 items and is filtered out below. A demand
  // for 12 gets 8.
  const group = (type: string, name: string, count: RegExp) => ({
    name,
    type,
    styleAnchor: '统一的柔和光影与干净背景，同组画面保持一致的色彩',
    items: Array.from({ length: Math.min(askedCount(demand, count, 0), MAX_PLANNED_ITEMS) }, (_, index) => ({
      title: `${name} ${index + 1}`,
      prompt: scenePrompt(subject, index),
      useReferenceImages: true,
    })),
  });
  return {
    groups: [
      group('main', '主图', /main 共 (\d+) 张/),
      group('detail', '详情图', /detail 共 (\d+) 张/),
      group('general', '图片', /general 分组，共 (\d+) 张/),
    ].filter(({ items }) => items.length > 0),
  };
}

function storyboard(story: string): object {
  const sentences = story.split(/[。！？!?\n]+/).filter((sentence) => sentence.trim());
  // There are three shots whatever the length of the story. With two sentences, the third shot is
  // drawn from the whole story.
  const shots = [0, 1, 2].map((index) => ({
    scene_index: index + 1,
    prompt: scenePrompt(sentences[index] ?? story, index),
    shot_size: ['全景', '中景', '近景'][index],
    camera: ['缓慢推进', '固定机位', '轻微环绕'][index],
    mood: '平静',
  }));
  return { shots };
}

function imageTemplate(source: string): object {
  // The ellipsis has to go, because the subject is looked up in the source again to put
  // `{{subject}}` in its place. "一只猫，坐在窗台" gives the subject "一只猫" and a template that starts with
  // "{{subject}}，坐在窗台".
  const subject = shorten(source.split(/[，,。\n]/)[0] ?? '', 40).replace('…', '');
  const choice = { key: 'style', label: '画面风格', type: 'select', required: false, placeholder: '' };
  return {
    title: subject.slice(0, 12) || '新模板',
    description: `可替换主体与风格的模板：${subject}`,
    prompt_template: `${source.replace(subject, '{{subject}}')}，{{style}}风格`,
    requires_ref_image: /参考图|上传/.test(source),
    variables: [
      {
        key: 'subject',
        label: '主体',
        type: 'text',
        required: true,
        placeholder: subject,
        default: subject,
        options: [],
      },
      { ...choice, default: '写实摄影', options: ['写实摄影', '水彩插画', '极简扁平'] },
    ],
  };
}

/** JSON of the kind whose skeleton the system message shows. */
function askedJson(system: string, text: string): object | undefined {
  // The first skeleton found decides, so the order matters if a system message shows more than
  // one.
  if (system.includes('"groups":[')) return canvasPlan(text);
  if (system.includes('"shots":[')) return storyboard(text);
  if (system.includes('"prompts":[')) {
    const count = askedCount(system, /恰好\s*(\d+)\s*条/, 3);
    return { prompts: Array.from({ length: count }, (_, index) => scenePrompt(text, index)) };
  }
  return system.includes('prompt_template') ? imageTemplate(text) : undefined;
}

function improvePrompt(text: string): string {
  // The final full stop is dropped because more phrases are added after a comma. One Chinese
  // character is enough to get the Chinese ending.
  const line = text
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/[。.]$/, '');
  const isChinese = /[\u4e00-\u9fa5]/.test(line);
  return isChinese
    ? `${line}，主体突出，构图均衡，柔和的自然光从侧面洒落，色彩和谐，细节丰富，画面干净通透`
    : `${line}, clear subject, balanced composition, soft natural side light, harmonious colours, rich detail`;
}

function improvePersona(text: string): string {
  return `${text.trim()}

补充规则：
- 信息不足时先提一个问题，不自行猜测。
- 先给结论，再说明理由。
- 遇到职责以外的请求，礼貌说明，并指出可以找谁。`;
}

/**
 * Backticks in threes are replaced inside the quoted text, as they would close the code block
 * around it too early.
 */
function chat(text: string): string {
  return `## 关于「${shorten(text, 30)}」

这是开发云端的回答，用来检查对话页面的显示：

- 文字会**逐段**出现，可以随时停止
- 需要调用工具时，发送 \`/tool 工具名 {"参数": "值"}\`
- 发送图片时，会得到一句画面描述

\`\`\`text
${text.replaceAll('```', "'''")}
\`\`\`
`;
}

/** The answer to a request for which nothing was queued. */
export async function replyTo({ messages, tools }: ChatRequest): Promise<ChatReply> {
  const last = messages.at(-1);
  // This must come first: the user's `/tool` line is still among the messages, and would call the
  // same tool again after each result.
  if (last?.role === 'tool') return say(`工具已返回结果：「${shorten(textOf(last), 60)}」，任务完成。`);

  const user = messages.findLast(({ role }) => role === 'user');
  const text = textOf(user);
  const toolCall = askedToolCall(text, tools);
  if (toolCall) return { content: '', toolCalls: [toolCall] };

  const system = systemOf(messages);
  // Requests that offer tools are taken for conversations, so a skeleton in their system message
  // is ignored.
  const json = tools.length ? undefined : askedJson(system, text);
  if (json) return sayJson(json);

  const picture = pictureOf(user);
  // Comes after the JSON, so a request that shows a skeleton gets its JSON even with a picture
  // attached.
  if (picture) return say(await describePicture(picture));

  const note = askedNote(messages);
  if (note) {
    // Takes what follows the first "用户：" up to the end of that line, or the whole text when there
    // is no such mark. A title is its first 10 characters.
    const said = /用户\s*[：:]\s*(.+)/.exec(text)?.[1] ?? text;
    return say(
      note === 'title' ? said.trim().slice(0, 10) : `对话围绕「${shorten(said, 40)}」展开，相关要点均已确认。`,
    );
  }
  // Tools, or no system message at all, mean an ordinary chat. What is left has instructions of
  // its own and is a text to improve.
  if (tools.length || !system) return say(chat(text));
  return say(system.includes('系统提示词') ? improvePersona(text) : improvePrompt(text));
}
