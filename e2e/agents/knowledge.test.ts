// From a folder to an answer, and keeping up with the folder, the model and the credit.
import { appendFileSync, copyFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { TestCloud } from '#cloud-standin/testing';
import { buttonsOf } from '../controls';
import { openAddress, type SignedIn, startSignedIn } from '../signedIn';

/**
 * The space and the Chinese characters put such a path through binding and syncing; `mkdtempSync`
 * appends its random part after them.
 */
const folder = mkdtempSync(join(tmpdir(), 'trellisk-资料 '));
const fixture = (name: string) => join(import.meta.dirname, '../../main/knowledge/reading/fixtures', name);
const EMBEDDINGS = { path: '/api/gateway/embeddings' };
let signedIn: SignedIn;
let cloud: TestCloud;
let page: Page;

beforeAll(async () => {
  copyFileSync(fixture('plan.docx'), join(folder, 'plan.docx'));
  copyFileSync(fixture('empty.pdf'), join(folder, 'scan.pdf'));
  writeFileSync(join(folder, '保修.md'), '青釉茶壶的保修期是三年。');
  // 22 notes and the three files above make the 25 that the first sync reports. The spreadsheet
  // added by hand is the 26th document, which puts exactly one on a second page.
  for (let count = 1; count <= 22; count++) writeFileSync(join(folder, `note ${count}.txt`), `note ${count}`);
  // The answers are used in order: binding the folder takes the first, adding a document the
  // second. Swapping those two steps in the first test would hand each dialog the wrong path.
  signedIn = await startSignedIn({ dialogs: [[folder], [fixture('scores.xlsx')]] });
  ({ cloud, page } = signedIn);
});
afterAll(async () => {
  await signedIn.stop();
  rmSync(folder, { recursive: true, force: true });
});

const { button } = buttonsOf(() => page);
const link = (name: string | RegExp) => page.getByRole('main').getByRole('link', { name });
const shown = (text: string) => page.getByText(text).first().waitFor();
/**
 * The five counts of the statistics in page order. The first is the number of documents; as a run
 * succeeds, the second grows while the last falls to 0.
 */
const totals = () => page.getByRole('definition').allTextContents();

async function openStatistics() {
  await openAddress(page, '#/knowledge');
  await link('向量统计').click();
}

test('a bound folder and a file added by hand fill a new category', async () => {
  await openAddress(page, '#/knowledge');
  await button('立即创建分类').click();
  await page.getByLabel('分类名称').fill('产品手册');
  await page.getByLabel('描述').press('Enter');
  await link(/产品手册/).click();
  await shown('此分类下暂无文档');
  await button('绑定文件夹').click();
  await shown('同步完成：新增 25，删除 0，变更 0');
  await button('添加文档').click();
  await page.getByRole('row', { name: /scores\.xlsx XLSX 待向量化/ }).waitFor();

  await button('下一页').click();
  await expect.poll(() => button('移除').count()).toBe(1);
  // Read before the removal, because the name is needed afterwards to recognise the same document
  // when the sync brings it back.
  const last = (await page.getByRole('rowheader').locator('.truncate').textContent()) ?? '';
  await button('移除').click();
  await button('确认删除').click();
  await expect.poll(() => button('移除').count()).toBe(25); // the emptied page gives way to the one before
  // Removing a document leaves its file in the folder, so the next sync finds it as new: one
  // added, none deleted.
  await button('同步检测').click();
  await shown('同步完成：新增 1，删除 0，变更 0');
  await page.getByRole('rowheader', { name: last }).waitFor();

  // An unknown category id shows the empty state instead of an error.
  await openAddress(page, '#/knowledge/unknown');
  await shown('此分类下暂无文档');
});

// Goes on from the page where the test before ended and needs its 26 documents. The tests here
// build on one another, so none can run alone or change places.
test('what is missing is said, and a run is seen again after a visit elsewhere', async () => {
  await link('返回').click();
  await shown('有 26 个文档尚未向量化');
  await link('前往向量化 →').click();
  await link('去设置 →').waitFor();
  expect(await button('全部增量向量化').isDisabled()).toBe(true);

  await page.evaluate(() => api.settings.invoke('set', 'vector_source', 'cloud'));
  // With embeddings refused for lack of payment, 25 documents remain in the last count instead of
  // being used up, so a later run can still take them.
  await cloud.control('POST /rules', { match: EMBEDDINGS, then: { status: 402 } });
  await openStatistics();
  await button('全部增量向量化').click();
  await expect.poll(totals).toEqual(['26', '0', '0', '1', '25']);
  await link('购买套餐 →').waitFor();

  // Holding the embeddings request keeps the run at 0 of 1 chunks while the page is left and
  // opened again. Deleting the rules further down lets it finish.
  await cloud.hold(EMBEDDINGS);
  await button('增量向量化').click();
  await shown('正在向量化 0/1 个分块...');
  await openStatistics();
  await shown('处理中...');
  expect(await button('重置').isDisabled()).toBe(true);
  await cloud.control('DELETE /rules');
  await expect.poll(totals).toEqual(['26', '25', '0', '1', '0']);
  await shown('完成：1 个分块，1 个已向量化');
});

test("an agent's question reaches the model with the passage that fits and its document", async () => {
  await openAddress(page, '#/bots');
  await button('新建智能体').click();
  await page.getByRole('checkbox', { name: '产品手册' }).check();
  await page.getByRole('checkbox', { name: '仅参考知识库回答' }).check();
  await button('创建').click();
  await button('开始对话').click();
  await button('新建对话').click();
  await page.getByRole('button', { name: '对话：DeepSeek Chat' }).waitFor();
  // Two model turns are scripted. The first is tied to the warranty passage, which must be there
  // before any tool is called; it then asks for a search. The second is tied to the spreadsheet as
  // a source, which that search has to bring in.
  await cloud.control('POST /replies', [
    { tool_calls: [{ name: 'kb_search', arguments: { query: '李雷' } }], contains: '来源: 保修.md' },
    { content: '三年。来源：保修.md', contains: '"source":"scores.xlsx"' },
  ]);
  await page.getByRole('textbox', { name: '编辑消息' }).fill('青釉茶壶的保修期是多久');
  await page.keyboard.press('Enter');
  await shown('三年。来源：保修.md');
});

// One file grows and one disappears, so the sync reports one change and one deletion. That leaves
// 25 documents, and the counts after the new run are 25 and 24 where they were 26 and 25.
test('a changed file and a changed model are noticed', async () => {
  appendFileSync(join(folder, '保修.md'), '壶盖除外。');
  rmSync(join(folder, 'note 1.txt'));
  await openAddress(page, '#/knowledge');
  await link(/产品手册/).click();
  await button('同步检测').click();
  await shown('同步完成：新增 0，删除 1，变更 1');

  await page.evaluate(async () => {
    await api.settings.invoke('set', 'cloud_embedding_model', 'bge-m3');
    await api.cloud.setPreferredEmbeddingModel('bge-m3');
  });
  await openStatistics();
  await shown('旧数据使用 cloud / text-embedding-3-small (256 维)，当前生效 cloud / bge-m3');
  await button('重新向量化 →').click();
  // Accepts either dialog role and presses its last button, which confirms.
  await page.getByRole('alertdialog').or(page.getByRole('dialog')).getByRole('button').last().click();
  await expect.poll(totals).toEqual(['25', '24', '0', '1', '0']);
  await page.getByText('向量模型已变更').waitFor({ state: 'hidden' });
});

test('what a failing service has left out is offered to be made up for', async () => {
  // Each of the 25 paragraphs becomes a chunk of its own, enough to need more than one embeddings
  // request.
  writeFileSync(join(folder, '说明书.txt'), `${'字'.repeat(700)}\n\n`.repeat(25));
  // `skip: 1` lets the first request through and fails those after it. The first carries 20
  // chunks, so the run ends with 20 of 25 and five are left for the next one.
  await cloud.control('POST /rules', { match: EMBEDDINGS, skip: 1, then: { status: 500 } });
  await page.evaluate(async () => {
    const [category] = await api.knowledge.invoke('listCategories');
    await api.knowledge.invoke('sync', category?.id ?? '');
  });
  await openStatistics();
  await button('增量向量化').click();
  await shown('完成：25 个分块，20 个已向量化');
  await cloud.control('DELETE /rules');
  await button('增量向量化').click();
  await shown('完成：25 个分块，25 个已向量化');
  await shown('已完成');
});

test('a deleted category leaves the page and the agent', async () => {
  await link('返回知识库').click();
  await link(/产品手册/).hover();
  await button('删除').click();
  await button('确认删除').click();
  await shown('暂无知识库分类');
  // The agent loses the category's id but keeps its restriction to the knowledge base.
  expect(await page.evaluate(() => api.bot.invoke('list'))).toMatchObject([{ kb_category_ids: [], kb_only: 1 }]);
});
