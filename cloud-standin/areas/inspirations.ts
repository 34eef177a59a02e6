// Inspirations: pictures with the prompts they were made from.
import type { InspirationCategory, PublishedInspiration } from '#common/cloud/templates';
import { drawnPath } from '../files/addresses';
import { keepUpload } from '../files/files';
import type { Call, Routes } from '../http/call';
import { badField, isFile, isText, oneOf, optional, readFields } from '../http/fields';
import { matches, pageOf } from '../http/lists';
import { newId } from '../ids';
import type { Seed } from '../state';
import { contributorOf } from './templates';

const MAX_PICTURE_MB = 5;
const MAX_REFERENCES = 8;
/**
 * More than the 40 that `listInspirations` passes to `pageOf`, so the full list does not fit into
 * that number.
 */
const INSPIRATION_COUNT = 43;

/**
 * Ids count from 1 in the order of the names, and `sort_order` follows the same count.
 */
const CATEGORIES: InspirationCategory[] = ['人物', '风景', '动漫', '设计', '创意'].map((name, index) => ({
  id: index + 1,
  name,
  sort_order: index + 1,
}));

/** One for each category, in their order. */
const IDEAS: [title: string, cn: string, en: string][] = [
  [
    '窗边读书的女孩',
    '午后阳光穿过白纱窗帘，扎着马尾的女孩坐在窗台上读书，猫咪蜷在脚边，胶片质感，浅景深，暖色调',
    'A girl with a ponytail reading on a window sill in the afternoon sun, a cat curled at her feet, film look, shallow depth of field, warm tones',
  ],
  [
    '雪山下的湖泊',
    '清晨的高山湖泊，湖面如镜倒映雪山，岸边停着一只木船，薄雾缭绕，广角镜头，冷暖对比',
    'A mountain lake at dawn mirroring snowy peaks, a wooden boat at the shore, thin mist, wide angle, cool and warm light',
  ],
  [
    '屋顶上的魔法少女',
    '日系动画风格，银发魔法少女站在城市屋顶，披风随风扬起，身后是满月与漫天流星，色彩通透',
    'Anime style, a silver-haired magical girl on a city rooftop, cape in the wind, full moon and shooting stars behind her, clear colours',
  ],
  [
    '极简咖啡品牌标志',
    '极简线条标志，一笔画成的咖啡杯与山峰轮廓结合，深棕色与米白色，矢量风格，居中构图，大面积留白',
    'Minimal line logo, a coffee cup and a mountain drawn in one stroke, dark brown on off-white, vector style, centred, generous white space',
  ],
  [
    '瓶中的微型城市',
    '一座发光的微型城市生长在玻璃瓶中，云朵与小火车环绕其间，微距摄影，梦幻光斑，超现实主义',
    'A glowing miniature city inside a glass bottle, clouds and a tiny train around it, macro photo, dreamy bokeh, surreal',
  ],
];
/**
 * Six sizes against five ideas, so an idea gets another size when it comes round again. Sizes in
 * pixels and ratios are mixed.
 */
const SIZES = ['1024x1536', '3:4', '1536x1024', '1:1', '1024x1024', '16:9'];
const NICKNAMES = ['小演', '山野', '柚子茶', '老周的画室', 'Luna'];

export function seedInspirations(seed: Seed): {
  inspiration_categories: InspirationCategory[];
  inspirations: PublishedInspiration[];
} {
  // The empty seed leaves out the categories too, not just the pictures.
  if (seed === 'empty') return { inspiration_categories: [], inspirations: [] };
  const inspirations = Array.from({ length: INSPIRATION_COUNT }, (_, index): PublishedInspiration => {
    // The remainder keeps the index within the list, which the type checker cannot see; hence the
    // cast.
    const [name, cn, en] = IDEAS[index % IDEAS.length] as [string, string, string];
    const { id, name: category } = CATEGORIES[index % CATEGORIES.length] as InspirationCategory;
    const round = Math.floor(index / IDEAS.length);
    // Later rounds are numbered to keep titles apart. Index 12 is the third idea in its third
    // round, so its title ends in " 3". The title also goes into the texts for the drawings, so
    // repeats do not share them.
    const title = round ? `${name} ${round + 1}` : name;
    // Every fourth item has references, between one and three: index 0 has 1, index 4 has 2, index
    // 8 has 3, and index 12 has 1 again.
    const references = index % 4 === 0 ? (index % 3) + 1 : 0;
    // Covers are all 480 wide but take four heights in turn, so the list shows upright, wide and
    // square pictures.
    return {
      id: index + 1,
      title,
      prompt_cn: cn,
      prompt_en: en,
      category: { id, name: category },
      ref_images: Array.from({ length: references }, (_, row) => drawnPath(`${title}参考图${row}`, 512, 512)),
      cover_image: drawnPath(title, 480, [640, 720, 360, 480][index % 4] ?? 480),
      generation_size: SIZES[index % SIZES.length] ?? '',
      uploader_nickname: NICKNAMES[index % NICKNAMES.length] ?? '',
    };
  });
  return { inspiration_categories: CATEGORIES, inspirations };
}

function listInspirations(call: Call): object {
  const { query, state } = call;
  // A missing or empty category lets all items through. The query holds text, so it is turned into
  // a number before it is compared with an id.
  const category = query.get('category_id');
  const found = state.data.inspirations.filter(
    (item) =>
      (!category || item.category.id === Number(category)) &&
      matches(query.get('search'), item.title, item.prompt_cn, item.prompt_en),
  );
  const { rows, total } = pageOf(call, found, 40);
  return { items: call.withAddresses(rows), total };
}

async function submitInspiration(call: Call): Promise<object> {
  // The account is settled before the form is read, and its nickname is stored with the item.
  const account = contributorOf(call);
  const form = call.form(MAX_PICTURE_MB);
  // `Object.fromEntries` keeps only the last value of a repeated name. That does for the single
  // fields, but the references need `getAll` below.
  const fields = readFields(Object.fromEntries(form), {
    category_id: isText,
    title: isText,
    prompt_lang: oneOf('cn', 'en'),
    prompt_text: isText,
    generation_size: optional(isText),
    cover_image: isFile,
  });
  const { data, files } = call.state;
  // Form fields arrive as text, while the ids of categories are numbers.
  const category = data.inspiration_categories.find(({ id }) => id === Number(fields.category_id));
  // All these checks come before the first `keepUpload`, so a refused form leaves no files behind.
  if (!category) throw badField('category_id', '所选分类不存在');
  if (!fields.title.trim()) throw badField('title', '请填写标题');
  // Entries that are not files are dropped without an error and do not count towards the limit.
  const references = form.getAll('ref_images[]').filter(isFile);
  if (references.length > MAX_REFERENCES) throw badField('ref_images', '参考图最多 8 张');
  // Only the prompt in the chosen language is filled in; the other stays empty. `Promise.all`
  // keeps the references in the order of the form.
  const item: PublishedInspiration = {
    id: newId(),
    title: fields.title,
    prompt_cn: fields.prompt_lang === 'cn' ? fields.prompt_text : '',
    prompt_en: fields.prompt_lang === 'en' ? fields.prompt_text : '',
    category: { id: category.id, name: category.name },
    ref_images: await Promise.all(references.map((file) => keepUpload(files, file))),
    cover_image: await keepUpload(files, fields.cover_image),
    generation_size: fields.generation_size ?? '',
    uploader_nickname: account.nickname,
  };
  // The list is read only after all uploads are kept, so an item that another request added in the
  // meantime is not lost. New items go to the front.
  data.inspirations = [item, ...data.inspirations];
  return { id: item.id };
}

export const inspirationRoutes: Routes = {
  'GET /api/public/inspiration/categories': (call) => ({ data: call.state.data.inspiration_categories }),
  'GET /api/public/inspiration/list': listInspirations,
  'POST /api/client/inspirations': submitInspiration,
};
