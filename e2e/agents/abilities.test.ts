// The pages of agents and of what they can do: function skills, MCP servers and prompt skills.
import { readFile } from 'node:fs/promises';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { buttonsOf } from '../controls';
import { noticed } from '../notices';
import { openAddress, type SignedIn, startSignedIn } from '../signedIn';

/**
 * One application serves the tests below, so what one of them creates is still there for the next,
 * and their names must not clash.
 */
let running: SignedIn;
let page: Page;

beforeAll(async () => {
  running = await startSignedIn();
  page = running.page;
});
afterAll(() => running.stop());

/**
 * buttonsOf is given a function, as page is still undefined when this line runs and gets its value
 * in beforeAll.
 */
const { button } = buttonsOf(() => page);
/**
 * Without exact, a label is matched by a part of its text, and 名称 would also find a longer one
 * such as 技能名称.
 */
const field = (label: string) => page.getByLabel(label, { exact: true });
const card = (name: string) =>
  page.getByRole('listitem').filter({ has: page.getByRole('heading', { name, exact: true }) });

/**
 * The text has to be read before the click that takes the box away. Waiting until it is detached
 * keeps the next call from reading the same message again.
 */
async function readMessage() {
  const box = page.getByRole('alertdialog');
  const text = await box.locator('p').innerText();
  await box.getByRole('button', { name: '知道了' }).click();
  await box.waitFor({ state: 'detached' });
  return text;
}

test('a function skill is tried before it is saved, exported, and refused where its name is taken', async () => {
  await openAddress(page, '#/tools');
  await button('添加工具').click();
  await field('名称').fill('加倍');
  // The closing brace is left out. Both trial runs below work all the same, as they need the code
  // and the arguments; the definition is refused when the tool is created.
  await field('函数定义 (JSON)').fill('{"name": "double"');
  await field('实现代码 (JavaScript)').fill('throw new Error("没有数字")');
  await button('运行测试').click();
  // The locator is resolved anew on each poll, so it serves both runs: first FAIL with the thrown
  // message, then OK with 21 * 2 = 42.
  const outcome = page.getByRole('status').filter({ hasText: '执行结果' });
  await expect.poll(() => outcome.innerText()).toMatch(/FAIL[\s\S]*没有数字/);
  await field('实现代码 (JavaScript)').fill('return { doubled: args.number * 2 }');
  await field('测试参数 (JSON)').fill('{"number": 21}');
  await button('运行测试').click();
  await expect.poll(() => outcome.innerText()).toMatch(/OK[\s\S]*"doubled": 42/);

  await button('创建').click();
  expect(await readMessage()).toMatch(/^保存失败: 函数定义不是有效的 JSON/);
  // The refusal leaves the form open with its other fields filled, so mending the definition is
  // enough to create the tool.
  await field('函数定义 (JSON)').fill('{"name": "double"}');
  await button('创建').click();
  await card('加倍').getByText('已启用').waitFor();

  // The wait for the download starts before the click; started afterwards, it could miss the event
  // and hang.
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    card('加倍').getByRole('button', { name: '导出' }).click(),
  ]);
  expect(download.suggestedFilename()).toBe('skill-加倍.json');
  const exported = JSON.parse(await readFile(await download.path(), 'utf8'));
  expect(exported).toMatchObject([{ name: '加倍', function_def: { name: 'double' }, version: '1.0.0' }]);

  // The first entry is the export unchanged, whose function name double is already taken. The copy
  // changes both names, so the import counts one success and one skipped.
  const entries = [...exported, { ...exported[0], name: '三倍', function_def: { name: 'triple' } }];
  const file = { name: 'skills.json', mimeType: 'application/json', buffer: Buffer.from(JSON.stringify(entries)) };
  await page.locator('input[type=file]').setInputFiles(file);
  expect(await readMessage()).toBe('导入完成：成功 1 个，跳过 1 个。\n\n跳过原因：\n【加倍】已存在同名工具：double');
  await card('三倍').waitFor();
});

test('an MCP server starts and shows its tools; one that cannot start says so', async () => {
  await openAddress(page, '#/mcps');
  await button('添加服务器').click();
  await field('名称').fill('everything');
  await field('命令').fill('npx');
  // The field holds one argument per line. The start below relies on the blanks around -y and the
  // empty line being dropped, which leaves two arguments.
  await field('参数（每行一个）').fill(' -y \n\n@modelcontextprotocol/server-everything');
  await button('创建').click();
  await card('everything').getByRole('button', { name: '启动' }).click();
  await card('everything').getByText('echo', { exact: true }).waitFor();
  await card('everything').getByRole('button', { name: '停止' }).click();
  await card('everything').getByText('已停止').waitFor();

  await button('添加服务器').click();
  await field('名称').fill('broken');
  await field('命令').fill('node');
  // The process starts well and exits with code 1 after 300 ms, so the failure comes while the
  // application waits for the server, not from a command that is not found.
  await field('参数（每行一个）').fill('-e\nsetTimeout(() => process.exit(1), 300)');
  await button('创建').click();
  await card('broken').getByRole('button', { name: '启动' }).click();
  expect(await readMessage()).toBe('启动失败，请检查命令、参数和环境变量');
  await card('broken').getByText('已停止').waitFor();
  await card('broken').getByRole('button', { name: '编辑' }).click();
  // The new name is in the form but not saved, so the card is still found as broken.
  await field('名称').fill('mended');
  await card('broken').getByRole('button', { name: '删除' }).press('Enter');
  await card('broken').waitFor({ state: 'detached' });
  // Pressing Enter leaves the focus on a button that vanishes with its card. It has to move on to
  // the neighbouring card, or keyboard users would start again from the top of the page.
  await expect.poll(() => card('everything').evaluate((next) => next === document.activeElement)).toBe(true);
  await button('创建').click(); // what was typed for the deleted one is not lost
  await card('mended').waitFor();
});

test('a prompt skill is written by hand, or found in a market and installed', async () => {
  await openAddress(page, '#/skills');
  await button('创建技能').click();
  await field('技能名称').fill('审稿');
  await field('SKILL.md 内容').fill('# 审稿\n先看结构，再看文字。');
  await button('创建').click();
  await card('审稿').getByRole('button', { name: '查看' }).click();
  await page.getByText('先看结构，再看文字。').waitFor();
  await button('返回').click();
  // The replacement puts the original invoke back before it rejects, so exactly one call fails:
  // the one made by the click on 禁用.
  await page.evaluate(() => {
    const { invoke } = api.promptSkill;
    api.promptSkill.invoke = () => {
      api.promptSkill.invoke = invoke;
      return Promise.reject(new Error('磁盘已满'));
    };
  });
  await card('审稿').getByRole('button', { name: '禁用' }).click();
  await noticed(page, '禁用失败：磁盘已满');

  const install = async (keyword: string, name: string) => {
    await page.getByRole('tab', { name: '技能市场' }).click();
    await page.getByPlaceholder('搜索技能...').fill(keyword);
    await page.getByPlaceholder('搜索技能...').press('Enter');
    await card(name).getByRole('button', { name: '安装' }).click();
  };
  // With times set to 1 the first download fails and the second goes through, which shows that a
  // failed installation can be repeated.
  await running.cloud.control('POST /rules', {
    match: { path: '/market-1/api/v1/download' },
    times: 1,
    then: { status: 500 },
  });
  await install('周报', 'Weekly report');
  await page.getByText('下载失败，请稍后重试').waitFor();
  await install('周报', 'Weekly report');
  await card('Weekly report').getByText('已安装').waitFor();
  // This rule has no limit, so the list of the first market keeps failing and the search must
  // still show what the other market found.
  await running.cloud.control('POST /rules', { match: { path: '/market-1/api/skills' }, then: { status: 500 } });
  await install('旅行', 'Travel plan'); // from the second market
  await page.getByRole('tab', { name: '已安装' }).click();
  // In the market the heading reads Weekly report, once installed weekly-report. As card compares
  // headings exactly, this finds the installed skill.
  await card('weekly-report').waitFor();
  await card('travel-plan').waitFor();
});

test('an agent takes its conversations along only when the user says so', async () => {
  await openAddress(page, '#/bots');
  await page.evaluate(async () => {
    const { id } = await api.bot.invoke('create', { name: '翻译' });
    for (const title of ['一', '二']) await api.chat.invoke('createConversation', id, title);
    await api.bot.invoke('create', { name: '空的' });
  });
  // The agents were made through the api and not with the controls of the page, so it is loaded
  // again to list them.
  await page.reload();
  const remove = (name: string) => card(name).getByRole('button', { name: '删除' }).click();
  await remove('空的');
  await card('空的').waitFor({ state: 'detached' });
  const question = page.getByRole('alertdialog');
  // The first round cancels and the second deletes. The count inside the loop therefore proves two
  // things: nothing goes while the question is open, and a cancelled deletion kept the agent.
  for (const answer of ['取消', '删除']) {
    await remove('翻译');
    await question.getByText('它的 2 个对话').waitFor();
    expect(await card('翻译').count()).toBe(1);
    await question.getByRole('button', { name: answer }).click();
    await question.waitFor({ state: 'detached' });
  }
  await card('翻译').waitFor({ state: 'detached' });
});

test('a persona is filled from a preset and rewritten by a model; a late answer changes no other form, and nothing typed since', async () => {
  await openAddress(page, '#/personas');
  await button('新建人格').click();
  await button('选择预设').click();
  const picker = page.getByRole('dialog', { name: '选择预设人格' });
  await picker.getByRole('button', { name: '生活健康', exact: true }).click();
  await expect.poll(() => picker.getByRole('listitem').count()).toBe(22);
  await picker.getByPlaceholder('搜索预设...').fill('睡眠');
  await picker.getByRole('button', { name: '睡眠顾问' }).click();
  expect(await field('名称').inputValue()).toBe('睡眠顾问');

  await running.cloud.control('POST /replies', [{ content: '改好的提示词' }]);
  const refused = { status: 400, body: { error: { message: '这个模型正在休息' } } };
  // The rule answers the first request with an error and is then used up. The queued reply is not
  // spent on that request, so the second try receives it.
  await running.cloud.control('POST /rules', { match: { path: '/api/gateway/*' }, times: 1, then: refused });
  await button('AI 优化提示词').click();
  const optimizer = page.getByRole('dialog', { name: '选择 AI 模型优化提示词' });
  for (const [label, option] of [
    ['服务商', 'Cloud Models'],
    ['模型', 'GPT-4o mini · 标准线路'],
  ] as const) {
    await optimizer.getByRole('combobox', { name: label }).click();
    await page.getByRole('option', { name: option }).click();
  }
  await optimizer.getByRole('button', { name: '开始优化' }).click();
  await optimizer.getByText('这个模型正在休息').waitFor();
  await optimizer.getByRole('button', { name: '开始优化' }).click();
  await optimizer.waitFor({ state: 'detached' });
  expect(await field('系统提示词').inputValue()).toBe('改好的提示词');

  // A call now stays pending until the test passes a reply to window.answer, and each new call
  // replaces that function. The original is not put back, so nothing after this can ask a model.
  await page.evaluate(() => {
    const invoke = () => new Promise((answer) => Object.assign(window, { answer }));
    Object.assign(api.llm, { invoke });
  });
  await button('AI 优化提示词').click();
  await optimizer.getByRole('button', { name: '开始优化' }).click();
  // A click in the corner, outside the dialog, closes it while its call is still pending.
  await page.mouse.click(5, 5);
  await optimizer.waitFor({ state: 'detached' });
  await button('创建').click();
  await card('睡眠顾问').getByText('改好的提示词').waitFor();
  await card('睡眠顾问').getByRole('button', { name: '编辑' }).click();
  await button('AI 优化提示词').click();
  // The answer belongs to the form that was open before 创建. Now the stored persona is being edited
  // with the dialog open again, and neither the dialog nor the prompt may change.
  await page.evaluate(() => (window as unknown as { answer(reply: string): void }).answer('来晚了'));
  await optimizer.getByRole('button', { name: '开始优化' }).waitFor();
  expect(await field('系统提示词').inputValue()).toBe('改好的提示词');

  await optimizer.getByRole('button', { name: '开始优化' }).click();
  await page.mouse.click(5, 5);
  await optimizer.waitFor({ state: 'detached' });
  await field('系统提示词').click();
  const editor = page.getByRole('dialog', { name: '编辑系统提示词' });
  await editor.getByRole('textbox').fill('我自己写的');
  await editor.getByRole('textbox').press('Control+Enter');
  // This time the form is the same one, but its prompt was rewritten by hand after the call began.
  // The typed text wins and a notice says that the result was dropped.
  await page.evaluate(() => (window as unknown as { answer(reply: string): void }).answer('来晚了'));
  await noticed(page, 'AI 返回的结果未采用');
  expect(await field('系统提示词').inputValue()).toBe('我自己写的');
});
