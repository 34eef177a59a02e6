/** What the radicals from U+2E81 on stand for, by Unicode's table EquivalentUnifiedIdeograph. One code is not assigned. */
const RADICALS = [
  ...'厂乛乚乙亻冂𠘨刀刂卜㔾小小兀尣尢𡯂巳幺彑彐忄心扌攵.旡日月歺母民氵氺灬爫爫丬牛犭王𤴔目示礻𥫗糹纟罓罒㓁冗𦉫羊𦍌𦍋耂肀聿肉',
  ...'𦥑艹艹艹虎衤覀西见角𧢲讠贝𧾷车辶辶辶邑钅長镸长门𨸏阝雨青韦页风飞食𩙿飠饣𩠐马骨鬼鱼鸟卤麦黄黾斉齐歯齿竜龙龜亀龟',
];

/** Some fonts make a PDF name a character by the radical that looks like it, and a search would not find it. */
export function replaceRadicals(text: string): string {
  return text
    .replace(/[\u2e81-\u2ef3]/g, (radical) => RADICALS[radical.charCodeAt(0) - 0x2e81] ?? radical)
    .replace(/[\u2f00-\u2fd5]/g, (radical) => radical.normalize('NFKC'));
}
