/*
 * Checks from outside that what `buildToolsList` offers for a selection is also what
 * `executeToolCall` will run, and that anything else is answered as not found. `run` makes a call
 * as a model would, and `addedTo` leaves only the tools that a selection brings in. The tests
 * share one temporary folder, so each selects its own skills, servers and categories by id or
 * folder and puts back what would disturb a later one.
 */
import { cpSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test, vi } from 'vitest';
import type { McpTool } from '#common/records/mcpServer';
import { createCategory } from '#main/knowledge/library/categories';
import { useTemporaryUserData } from '#main/testing/userData';
import { createSkill, updateSkill } from '../function-skills/skills';
import { createMcpServer, updateMcpServer } from '../mcp/mcpServers';
import { createPromptSkillFromContent, getSkillsDir } from '../prompt-skills/promptSkills';
import { enabledPromptSkills } from './promptSkillTool';
import type { ToolContext } from './toolContext';
import { buildToolSummary, buildToolsList, executeToolCall } from './tools';

/**
 * The user data and the workspace are one folder here, so a test can reach the skills folder
 * through `workspace`.
 */
const workspace = useTemporaryUserData();
// An unusable skills folder is reported through `console.error`, which would clutter the output.
vi.spyOn(console, 'error').mockImplementation(() => {});
/**
 * The bare selection, from which the tests derive theirs by spreading. Its empty `promptSkillDirs`
 * stands for every enabled skill, while the other empty lists stand for none.
 */
const context: ToolContext = {
  selection: { skillIds: [], mcpIds: [], promptSkillDirs: [], kbCategoryIds: [], enableImageGen: false },
  conversationId: 'c',
  requestId: 'r',
  signal: new AbortController().signal,
  workspace,
};
const run = (name: string, args: Record<string, unknown>, selection = context.selection) => {
  // The arguments travel twice, as the text a model writes and as the parsed record, and both have
  // to agree.
  const call = { id: '', type: 'function' as const, function: { name, arguments: JSON.stringify(args) } };
  return executeToolCall(call, args, { ...context, selection });
};

/** What the agent is offered beside our own tools */
function addedTo(selection: typeof context.selection) {
  // Compared by name, so the order of the remaining tools is still that of the full list.
  const own = buildToolsList(context.selection, []).map((tool) => tool.function.name);
  const all = buildToolsList(selection, []).map((tool) => tool.function);
  return all.filter(({ name }) => !own.includes(name));
}

test('a document is read as text, and a broken one tells why it is not', async () => {
  const fixture = (name: string) => fileURLToPath(new URL(`../../knowledge/reading/fixtures/${name}`, import.meta.url));
  const path = fixture('plan.docx');
  const whole = await run('file_ops', { action: 'read', path });
  expect(whole).toMatchObject({ path, parser: 'docx', workspace });
  // The offset counts characters of the extracted text, not bytes of the file. The fixture is
  // short enough for one piece, or the two ends would differ.
  const rest = await run('file_ops', { action: 'read', path, offset: 2 });
  expect(rest).toMatchObject({ content: (whole as { content: string }).content.slice(2) });
  // A document without text is an error; empty content would look like a successful reading.
  expect(await run('file_ops', { action: 'read', path: fixture('empty.docx') })).toMatchObject({
    error: expect.stringContaining('未从文档中提取到可读文字'),
  });
});

test('a document that is read piece by piece is parsed once, until it changes', async () => {
  const path = join(workspace, 'plan.docx');
  const read = () => run('file_ops', { action: 'read', path });
  cpSync(fileURLToPath(new URL('../../knowledge/reading/fixtures/plan.docx', import.meta.url)), path);
  // A fixed time, so that it can be restored after the file is overwritten.
  utimesSync(path, 1, 1);
  const whole = await read();
  // Zeros of the same length can't be parsed. With size and time as before, the same answer can
  // only come from the earlier parsing.
  writeFileSync(path, Buffer.alloc(statSync(path).size));
  utimesSync(path, 1, 1);
  expect(await read()).toEqual(whole);
  // The time alone is changed now, and that has to be enough for a new parsing, which fails on the
  // zeros.
  utimesSync(path, 2, 2);
  expect(await read()).toMatchObject({ error: expect.stringContaining('解析失败') });
});

test('the knowledge tools see the categories of the turn', async () => {
  // Both categories exist, but only the first is selected; the other must not show up in the list.
  const [chosen] = ['手册', '机密'].map((name) => createCategory({ name }).id);
  const selection = { ...context.selection, kbCategoryIds: [chosen ?? ''] };
  expect(await run('kb_list', {}, selection)).toMatchObject({ categories: [{ category_name: '手册' }] });
});

test('pictures are ordered only where the agent may', async () => {
  // `list_providers` needs neither a configured service nor a picture. Without permission the
  // answer is the one for an unknown tool.
  const order = (enableImageGen: boolean) =>
    run('image_gen', { action: 'list_providers' }, { ...context.selection, enableImageGen });
  expect(await order(true)).toMatchObject({ providers: [] });
  expect(await order(false)).toEqual({ error: 'Tool image_gen not found' });
});

test('an agent has the function skills that are its own and enabled', async () => {
  // An `implementation` is the body of a function that gets `args`.
  const add = (fnName: string, implementation: string) =>
    createSkill({ name: fnName, description: '', function_def: { name: fnName }, implementation }).id;
  const skillIds = [add('echo', 'return args'), add('fails', 'throw new Error("no")'), add('off', '')];
  // It exists but is not in `skillIds`, so it must not be offered.
  add('other', '');
  updateSkill(skillIds[2] ?? '', { enabled: false });
  const selection = { ...context.selection, promptSkillDirs: ['none'], skillIds };
  expect(addedTo(selection).map(({ name }) => name)).toEqual(['fails', 'echo']); // newest first
  // `echo` declares no parameters, so the placeholder is taken out before it runs, while `x`, just
  // as undeclared, gets through.
  expect(await run('echo', { x: 21, _placeholder: '' }, selection)).toEqual({ x: 21 });
  expect(await run('fails', {}, selection)).toEqual({ error: 'no' });
  expect(await run('off', {}, selection)).toEqual({ error: 'Tool off not found' });
});

test('a skills folder that cannot be used counts as empty', async () => {
  const folder = join(workspace, 'skills');
  // A file in the folder's place makes the listing fail, which has to end in an empty list and not
  // in a rejected promise.
  writeFileSync(folder, '');
  expect(await enabledPromptSkills([])).toEqual([]);
  // Later tests create skills, which they couldn't with this file in the way.
  rmSync(folder);
});

test('prompt skills are offered by name, and loading one gives its instructions', async () => {
  const first = await createPromptSkillFromContent('Pdf tools', 'Works with PDF', 'Do this.');
  // The same name again: from here on only `dirName` tells the two skills apart.
  const second = await createPromptSkillFromContent('Pdf tools', 'Works better', 'Do that.');
  const selection = { ...context.selection, promptSkillDirs: [second.dirName] };
  // Relies on `use_skill` being the last tool of the list.
  const offered = (dirs: string[]) =>
    enabledPromptSkills(dirs).then((skills) => buildToolsList(selection, skills).at(-1)?.function);
  expect(await offered([second.dirName])).toMatchObject({
    name: 'use_skill',
    description: expect.stringMatching(/\n- Pdf tools: Works better$/),
    parameters: { properties: { skill_name: { enum: ['Pdf tools'] } } },
  });
  // With both skills on offer the first one's description is shown, and `$` makes sure that no
  // second entry follows it.
  expect((await offered([first.dirName, second.dirName]))?.description).toMatch(/\n- Pdf tools: Works with PDF$/);
  // The name fits both skills, but the turn offers only the second, so its instructions have to
  // come.
  expect(await run('use_skill', { skill_name: 'Pdf tools' }, selection)).toMatch(
    /^\[Skill loaded: Pdf tools\]\n\[Skill资源目录\]: .+\n\[工作区目录\]: .+\n\n.+\n\n---\n[\s\S]+Do that\.$/,
  );
  expect(await run('use_skill', {}, selection)).toEqual({ error: 'Skill "" not found or disabled' });
});

test('long instructions say how to read on, up to their end', async () => {
  const { dirName } = await createPromptSkillFromContent('long', '', '');
  const path = join(await getSkillsDir(), dirName, 'SKILL.md');
  // Each repeated line is 6 UTF-16 units long but takes 10 characters in JSON, so a piece of
  // 12,000 characters holds fewer than 7,200 units of the 54,000. The emoji, two units each, would
  // show a cut through the middle of a character.
  const instructions = `# "说明" 😀\n${'\t"😀"\n'.repeat(9000)}end`;
  // The byte order mark counts neither in the instructions nor in the offsets of `file_ops`; if
  // only one side counted it, the pieces would be shifted by one.
  writeFileSync(path, `\ufeff${instructions}`);
  const loaded = String(await run('use_skill', { skill_name: dirName }));
  // Takes the notice at the end apart: the text shown, the number of characters missing, and the
  // call that reads on.
  const [, shown = '', missing, order = ''] =
    /request:\n\n([\s\S]*)\n\.{3}\[(\d+) more chars in .+: (\{.+\})\]$/.exec(loaded) ?? [];
  expect(shown.length + Number(missing)).toBe(instructions.length);
  let next = JSON.parse(order);
  const pieces = [shown];
  // Does what the notice tells a model to do. The last piece has no `next_offset`, which ends the
  // loop.
  while (next) {
    const piece = (await run('file_ops', next)) as { content: string; next_offset?: number };
    // Measured as JSON, since that is the form in which a record is limited.
    expect(JSON.stringify(piece).length).toBeLessThanOrEqual(12_000);
    pieces.push(piece.content);
    next = piece.next_offset && { ...next, offset: piece.next_offset };
  }
  // Equal only if the pieces neither overlap nor leave a gap. A half emoji dropped at one end has
  // to open the next piece.
  expect(pieces.join('')).toBe(instructions);
  // The loaded instructions are plain text and are measured as such. The bound on the pieces shows
  // that they aren't cut much smaller than necessary.
  expect([loaded.length <= 12_000, pieces.length < 10]).toEqual([true, true]);
});

test('the tools of MCP servers are offered once by name, and never under a reserved one', async () => {
  // The tools are stored with the server's record, so they can be offered without starting it; the
  // command doesn't exist.
  const add = (name: string, tools: McpTool[], enabled = true) => {
    const { id } = createMcpServer({ name, command: 'nothing-to-start' });
    updateMcpServer(id, { tools, enabled });
    return id;
  };
  const schema = (name: string) => ({ type: 'object', properties: { [name]: { type: 'string' } } });
  const selection = {
    ...context.selection,
    promptSkillDirs: ['none'],
    mcpIds: [
      add('first', [{ name: 'search', inputSchema: schema('a') }, { name: 'run_command' }, { name: 'use_skill' }]),
      add('second', [
        { name: 'search', inputSchema: schema('b') },
        { name: 'now', ...{ title: 'Now', annotations: {} } },
      ]),
      add('disabled', [{ name: 'hidden' }], false),
      'gone',
    ],
  };
  // `search` comes once, with the first server's schema. `use_skill` is reserved even though no
  // skill is offered, a disabled server adds nothing, and the unknown id `gone` is passed over.
  // `title` and `annotations` are not sent.
  expect(addedTo(selection)).toEqual([
    { name: 'search', parameters: schema('a') },
    { name: 'now', parameters: { type: 'object', properties: { _placeholder: expect.anything() } } },
  ]);
  // The failed start proves that the call got as far as the server; a tool that isn't offered
  // gives a different error, as `hidden` does.
  expect(await run('search', {}, selection)).toEqual({
    error: expect.stringMatching(/^MCP tool search failed: Failed to start/),
  });
  expect(await run('hidden', {}, selection)).toEqual({ error: 'Tool hidden not found' });
});

test('a tool whose name services refuse is offered under one that fits, and runs under its own', async () => {
  // Names that could fall together once they are made to fit: two that differ in one refused
  // character, one that is `file_ops` but for a space, and two that differ only after the 64th
  // character. The last, exactly 64 letters long, fits already.
  const names = ['db.query', 'db query', 'file_ops ', `${'n'.repeat(70)}1`, `${'n'.repeat(70)}2`, 'n'.repeat(64)];
  const { id } = createMcpServer({ name: 'odd', command: 'nothing-to-start' });
  updateMcpServer(id, { tools: names.map((name) => ({ name })) });
  const selection = { ...context.selection, mcpIds: [id] };
  const offered = addedTo(selection).flatMap(({ name }) => name ?? []);
  // Would also fail if `file_ops ` were sent as `file_ops`, because `addedTo` leaves out names of
  // our own tools.
  expect(new Set(offered).size).toBe(names.length);
  expect(offered.filter((name) => !/^[a-zA-Z0-9_-]{1,64}$/.test(name))).toEqual([]);
  expect(offered.at(-1)).toBe(names.at(-1));
  // The call uses the name that was sent, but the error has the server's own name, so the way back
  // was found.
  expect(await run(offered[0] ?? '', {}, selection)).toEqual({
    error: expect.stringMatching(/^MCP tool db\.query failed/),
  });
});

// An error is cut to 80 characters, a text to 100 with dots behind it. A Windows path has to be
// reduced to its file name on every platform, and a record without a special form is shown as its
// JSON.
test.each([
  ['image_gen', { status: 'pending' }, '已提交生图任务，正在后台生成…'],
  ['image_gen', { error: 'x'.repeat(90) }, `生成失败：${'x'.repeat(80)}`],
  ['image_gen', { success: true, path: 'C:\\pictures\\cat.png' }, '图片已生成 cat.png'],
  ['file_ops', 'x'.repeat(150), `${'x'.repeat(100)}...`],
  ['file_ops', { ok: 1 }, '{"ok":1}'],
])('the summary of a %s result', (name, result, summary) => {
  expect(buildToolSummary(name, result, JSON.stringify(result))).toBe(summary);
});
