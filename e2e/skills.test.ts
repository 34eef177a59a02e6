// What agents are given: documents, function skills, and prompt skills from a market.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestCloud, type TestCloud } from '../cloud-standin/testing.js';
import { type Application, root, startApplication } from './application.js';

let cloud: TestCloud;
let application: Application;
let page: Page;

beforeAll(async () => {
  cloud = await startTestCloud({ seed: 'demo' });
  application = startApplication({ env: { TRELLISK_CLOUD: cloud.url } });
  page = await application.page();
});
// The application stops first, so its cloud is there for as long as it runs.
afterAll(async () => {
  await application.stop();
  await cloud.stop();
});

test('documents give their text to a page, as files and as bytes', async () => {
  const path = join(root, 'main/knowledge/fixtures/plan.pdf');
  // A plain array crosses into the page as an argument; there it becomes a `Uint8Array` again.
  const bytes = [...readFileSync(path)];
  const [file, dropped, failure] = await page.evaluate(
    ([path, bytes]) => {
      const buffer = new Uint8Array(bytes);
      return Promise.all([
        api.chat.invoke('readDocument', path),
        api.chat.invoke('parseDocumentBuffer', { buffer, ext: 'pdf' }),
        api.chat.invoke('parseBuffer', { buffer, ext: 'docx' }),
      ]);
    },
    [path, bytes] as const,
  );
  expect(file).toMatchObject({ ok: true, text: expect.stringContaining('第一季度完成市场调研') });
  expect(dropped).toEqual(file);
  // The same PDF bytes fail when declared as docx. The failure comes back as text and not as a
  // rejection, which would make `Promise.all` lose the two good answers too.
  expect(failure).toMatch(/^\[文档解析失败：.*（解析器=error, 扩展名=docx）\]$/);
});

test('a function skill is tried, exported and imported', async () => {
  const outcome = await page.evaluate(async () => {
    // `Infinity` shows that the result does not travel as plain JSON, which would turn it into
    // null. The text `a b` is split into the words `a` and `b`.
    const implementation = 'return { large: Infinity, words: args.text.split(" ") }';
    const data = { name: '分词', description: '', function_def: { name: 'split_words' }, implementation };
    const { id } = await api.skill.invoke('create', data);
    const tried = await api.skill.invoke('test', implementation, '{"text":"a b"}');
    const exported = await api.skill.invoke('export', [id]);
    // Deleted after the export so that the name is free again. The list then goes in twice: the
    // first copy is created, and the second is refused because its function name `split_words` is
    // now taken.
    await api.skill.invoke('delete', id);
    return { tried, imported: await api.skill.invoke('import', [...exported, ...exported]) };
  });
  expect(outcome).toMatchObject({
    tried: { success: true, result: { large: Infinity, words: ['a', 'b'] } },
    imported: { created: [{ name: '分词' }], errors: [{ name: '分词', reason: '已存在同名工具：split_words' }] },
  });
});

test('a prompt skill is found in the market, installed and listed', async () => {
  // The steps feed each other: the first search result is installed by its `url`, and the skill is
  // then listed and read under the name `weekly-report`, not the market's `Weekly report`.
  const { found, installed, skills, content } = await page.evaluate(async () => {
    const found = await api.promptSkill.invoke('searchMarket', '周报');
    const installed = await api.promptSkill.invoke('installFromUrl', found.results[0]?.url ?? '');
    const skills = await api.promptSkill.invoke('list');
    return { found, installed, skills, content: await api.promptSkill.invoke('getContent', 'weekly-report') };
  });
  expect(found.results).toMatchObject([{ name: 'Weekly report', source: 'skillhub' }]);
  expect(installed).toEqual({ success: true, name: 'weekly-report' });
  expect(skills).toContainEqual(expect.objectContaining({ name: 'weekly-report', description: '根据要点撰写周报' }));
  expect(content).toContain('# Weekly report');
});
