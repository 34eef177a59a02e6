// Searches the skill markets: the first answers with JSON, the second is read off its search page.
import { messageOf } from '#common/errors';
import type { RuntimeConfig } from '#common/installation/runtimeConfig';
import type { MarketSearchResult, MarketSkill } from '#common/records/promptSkill';
import { sendRequest } from '#main/core/http';
import { isPackaged } from '#main/core/installation/environment';
import { getRuntimeConfig } from '#main/core/installation/runtimeConfig';

type MarketAddresses = Pick<RuntimeConfig, 'skillMarketApi' | 'skillMarketPage' | 'skillMarketHost'>;

/** Values of the build; a development run takes those of the stand-in cloud. */
function getMarketAddresses(): MarketAddresses {
  const config = getRuntimeConfig();
  if (isPackaged() || !config.apiDomain) return config;
  return {
    skillMarketApi: `${config.apiDomain}/market-1`,
    skillMarketPage: `${config.apiDomain}/market-2/search`,
    skillMarketHost: new URL(config.apiDomain).host,
  };
}

/** Never fails: the second market is asked when the first one does not answer, and then the list is empty. */
export async function searchMarketSkills(
  keyword: string,
  addresses: MarketAddresses = getMarketAddresses(),
): Promise<MarketSearchResult> {
  const { skillMarketApi, skillMarketPage, skillMarketHost } = addresses;
  if (skillMarketApi) {
    try {
      return noteFound('skillhub', keyword, await searchFirstMarket(keyword, skillMarketApi));
    } catch (error) {
      console.error(`[skillhub] search failed: ${messageOf(error)}`);
    }
  }
  if (skillMarketPage && skillMarketHost) {
    try {
      const url = `${skillMarketPage}?keyword=${encodeURIComponent(keyword)}`;
      const response = await sendRequest(url, { timeoutMs: 15_000 });
      if (!response.ok) throw new Error(`Request failed: ${response.status}`);
      const results = readSearchPage(await response.text(), skillMarketHost, new URL(url).protocol);
      return noteFound('cocoloop', keyword, { results, total: results.length });
    } catch (error) {
      console.error(`[cocoloop] search also failed: ${messageOf(error)}`);
    }
  }
  return { results: [], total: 0 };
}

function noteFound(market: MarketSkill['source'], keyword: string, found: MarketSearchResult) {
  console.log(`[${market}] search "${keyword}": found ${found.results.length} skills`);
  return found;
}

interface FirstMarketAnswer {
  code?: number;
  data?: {
    total?: number;
    skills?: (Partial<MarketSkill> & { description_zh?: string; ownerName?: string })[];
  };
}

async function searchFirstMarket(keyword: string, base: string): Promise<MarketSearchResult> {
  const url = `${base}/api/skills?keyword=${encodeURIComponent(keyword)}`;
  const response = await sendRequest(url, { timeoutMs: 10_000 });
  if (!response.ok) throw new Error(`API error: ${response.status}`);
  const { code, data } = (await response.json()) as FirstMarketAnswer;
  if (code !== 0 || !Array.isArray(data?.skills)) throw new Error(`Unexpected answer with code ${code}`);
  const results = data.skills.map(
    (skill): MarketSkill => ({
      name: skill.name || '',
      description: skill.description_zh || skill.description || '',
      slug: skill.slug || '',
      url: `${base}/api/v1/download?slug=${encodeURIComponent(skill.slug || '')}`,
      version: skill.version || '',
      author: skill.ownerName || '',
      downloads: skill.downloads || 0,
      stars: skill.stars || 0,
      score: skill.score || 0,
      updated_at: skill.updated_at || 0,
      source: 'skillhub',
    }),
  );
  return { results, total: data.total || results.length };
}

/** Names, descriptions and links stand in the page one after the other; what belongs together has the same position. */
function readSearchPage(html: string, host: string, protocol: string): MarketSkill[] {
  const textsAfter = (mark: string) =>
    [...html.matchAll(new RegExp(`${mark}[^>]*>([^<]*)`, 'g'))].map(([, text = '']) => text);
  const link = new RegExp(`${host.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')}/bss/skills/[^"'\\\\\\s]+`, 'g');
  const links = [...new Set(html.match(link))].map((address) => `${protocol}//${address}`);
  const descriptions = textsAfter('SkillCard_desc');
  return textsAfter('SkillCard_titleEn').map((name, index) => ({
    name,
    description: descriptions[index] ?? '',
    slug: '',
    url: links[index] ?? '',
    source: 'cocoloop',
  }));
}
