// Two skill markets: one that answers with JSON, and one whose search page is read by its markup.
import type { Call, Routes } from '../http/call';
import { errorText, Refusal } from '../http/errors';
import { matches } from '../http/lists';
import { FileReply, TextReply } from '../http/reply';
import type { Seed } from '../state';

export interface MarketSkill {
  name: string;
  description: string;
  description_zh: string;
  slug: string;
  version: string;
  ownerName: string;
  downloads: number;
  stars: number;
  score: number;
  updated_at: number;
}

/**
 * The order of the tuple matters: seedMarkets takes the row apart by position, slug first and both
 * descriptions last.
 */
type SkillRow = [slug: string, name: string, description: string, descriptionZh: string];

/**
 * The place of a row sets its figures in seedMarkets, so moving a row changes its version,
 * downloads, stars, score and age. The last of the five gets version 1.4.0, 4200 - 4 * 730 = 1280
 * downloads and 310 - 4 * 42 = 142 stars. A seventh row would bring the downloads below zero.
 */
const SKILLS: SkillRow[] = [
  ['meeting-notes', 'Meeting notes', 'Turns a transcript into decisions and tasks', '把会议记录整理成结论与待办'],
  ['weekly-report', 'Weekly report', 'Writes a weekly report from short notes', '根据要点撰写周报'],
  ['title-ideas', 'Title ideas', 'Finds twenty titles for an article', '为文章构思二十个标题'],
  ['recipe-card', 'Recipe card', 'Lays out a recipe on one page', '把菜谱排成一页卡片'],
  ['travel-plan', 'Travel plan', 'Plans a trip day by day', '按天规划旅行路线'],
];

/**
 * Ages are counted back from the moment of seeding, one week per row, so the first skill looks
 * updated just now.
 */
export function seedMarkets(seed: Seed): { market_skills: MarketSkill[] } {
  if (seed === 'empty') return { market_skills: [] };
  return {
    market_skills: SKILLS.map(([slug, name, description, description_zh], index) => ({
      slug,
      name,
      description,
      description_zh,
      version: `1.${index}.0`,
      ownerName: 'trellisk-demo',
      downloads: 4200 - index * 730,
      stars: 310 - index * 42,
      score: 0.95 - index * 0.1,
      updated_at: Date.now() - index * 7 * 24 * 3600 * 1000,
    })),
  };
}

/**
 * Serves both the JSON list and the search page, so that the two find the same skills for a
 * keyword. A match in any one of the four texts is left to matches, which also gets the keyword
 * when the query has none.
 */
function findSkills(call: Call): MarketSkill[] {
  const keyword = call.query.get('keyword');
  return call.state.data.market_skills.filter((skill) =>
    matches(keyword, skill.name, skill.slug, skill.description, skill.description_zh),
  );
}

async function archiveOf(call: Call, slug: string): Promise<FileReply> {
  const skill = call.state.data.market_skills.find((one) => one.slug === slug);
  // An unknown slug is refused before the zip library is loaded or any archive is begun.
  if (!skill) throw new Refusal(404, errorText(404, call.path));
  // Loaded on the first download, so that starting the program doesn't need it.
  const { ZipFile } = (await import('yazl')).default;
  const zip = new ZipFile();
  const text = `---
name: ${skill.slug}
description: ${skill.description_zh}
version: ${skill.version}
---

# ${skill.name}

${skill.description_zh}。先确认用户提供的材料是否完整，再用简洁的中文输出结果。
`;
  // The entry sits in a folder named after the slug, and the front matter repeats that slug as its
  // name.
  zip.addBuffer(Buffer.from(text), `${skill.slug}/SKILL.md`);
  // The output stream ends only after this call; without it the loop below would wait for ever.
  zip.end();
  const chunks: Buffer[] = [];
  for await (const chunk of zip.outputStream) chunks.push(chunk as Buffer);
  return new FileReply(Buffer.concat(chunks), 'application/zip');
}

/**
 * Each card links to the archive route of this same table. The address has no scheme, so the link
 * takes that of the page it stands on.
 */
function searchPage(call: Call): TextReply {
  const cards = findSkills(call).map(
    ({ name, slug, description_zh }) => `<article>
  <h3 class="SkillCard_titleEn__a1">${name}</h3>
  <p class="SkillCard_desc__b2">${description_zh}</p>
  <a href="//${call.header('host')}/bss/skills/${slug}.zip">下载</a>
</article>`,
  );
  return new TextReply(`<!doctype html>\n<html lang="zh-CN">\n<title>技能市场</title>\n${cards.join('\n')}\n</html>`);
}

/**
 * Both download routes end in archiveOf. The one under /bss cuts the ending off first:
 * "meeting-notes.zip" looks up "meeting-notes", and a name without the ending works too.
 */
export const marketRoutes: Routes = {
  'GET /market-1/api/skills': (call) => {
    // The total counts the skills that match the keyword, and all of them are sent: there is no
    // paging.
    const skills = findSkills(call);
    return { code: 0, data: { total: skills.length, skills } };
  },
  'GET /market-1/api/v1/download': (call) => archiveOf(call, call.query.get('slug') ?? ''),
  'GET /market-2/search': searchPage,
  'GET /bss/skills/{name}': (call, name) => archiveOf(call, name.replace(/\.zip$/, '')),
};
