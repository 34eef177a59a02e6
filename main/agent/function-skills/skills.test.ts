/*
 * Tests for the stored skill records and for the code of the built-in skills. The record tests go
 * through the store functions and write raw SQL where those functions would refuse or could not
 * make the state needed. They share one database and depend on their order: the row renamed to
 * "mine" in one test is exported under that name in the next. The built-in skills are run in the
 * real sandbox, with pages fetched from a small local HTTP server.
 */
import { describe, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '#main/core/store/database';
import { createBot, getBot } from '#main/records/bots';
import { startServer } from '#main/testing/httpServer';
import { useTemporaryUserData } from '#main/testing/userData';
import { skillOperations } from '../operations';
import { executeSkillSandbox } from './scriptRunner';
import { formerImplementations } from './skillPresets';
import {
  createSkill,
  deleteSkill,
  exportSkills,
  findSkillByFunctionName,
  getSkill,
  importSkills,
  listSkills,
  updateSkill,
} from './skills';

useTemporaryUserData();

/**
 * Source and version are left out, so createSkill fills in its defaults; the export test relies on
 * "1.0.0".
 */
const skill = (fnName: string) => ({
  name: fnName,
  description: '',
  function_def: { name: fnName },
  implementation: 'return 1',
});

describe('records', () => {
  test('built-in skills come first, can be changed and never deleted', () => {
    const own = createSkill(skill('own'));
    expect(listSkills().map(({ name }) => name)).toEqual([
      '当前时间',
      '数学计算器',
      '网页获取',
      'JSON 处理',
      '文本处理',
      '随机生成器',
      'own',
    ]);
    expect(() => deleteSkill('builtin_calculator')).toThrow('内置预设不可删除');
    expect(updateSkill('builtin_calculator', { enabled: false })).toMatchObject({ name: '数学计算器', enabled: false });
    // The calculator was disabled just above, yet its function name stays taken, since the lookup
    // ignores the enabled flag.
    expect(() => createSkill(skill('calculator'))).toThrow('已存在同名工具：calculator');

    // The longer id contains the deleted one as its beginning, so removal from an agent's list has
    // to compare whole ids.
    const agent = createBot({ name: 'agent', skill_ids: [`${own.id}-longer`, own.id, 'builtin_calculator'] });
    expect([deleteSkill(own.id), deleteSkill(own.id)]).toEqual([true, false]);
    expect(getBot(agent.id)?.skill_ids).toEqual([`${own.id}-longer`, 'builtin_calculator']);
  });

  test('a new opening brings back what is missing and leaves what the user made', () => {
    // Raw SQL, because deleteSkill throws for built-in skills.
    getDatabase().exec("DELETE FROM skills WHERE id IN ('builtin_calculator', 'builtin_json_tool')");
    // Accepted only because the row of the built-in calculator is gone; from here on this skill
    // owns the function name.
    const own = createSkill(skill('calculator'));
    const broken = createSkill(skill('broken'));
    // A definition that is not valid JSON must break neither the seeding, which searches all rows
    // by function name, nor the reading of this row.
    getDatabase().prepare("UPDATE skills SET function_def = '{' WHERE id = ?").run(broken.id);
    getDatabase().exec("UPDATE skills SET is_builtin = 0, name = 'mine' WHERE id = 'builtin_text_tool'");
    const webpage = getSkill('builtin_fetch_webpage')?.implementation;
    // Puts back a former text, which seeding may replace. The "return 4" below equals no former
    // text and therefore counts as the user's own.
    updateSkill('builtin_fetch_webpage', { implementation: formerImplementations.builtin_fetch_webpage });
    updateSkill('builtin_random_generator', { implementation: 'return 4' });
    // The next getSkill opens the database again, and the presets are seeded during that opening.
    closeDatabase();
    // Not brought back: a second skill with the function name "calculator" would make lookups by
    // that name ambiguous.
    expect(getSkill('builtin_calculator')).toBeNull();
    expect(getSkill('builtin_json_tool')).toMatchObject({ enabled: true, is_builtin: true });
    expect(getSkill('builtin_text_tool')).toMatchObject({ is_builtin: true, name: 'mine' });
    expect(getSkill('builtin_fetch_webpage')?.implementation).toBe(webpage); // an older version's
    expect(getSkill('builtin_random_generator')?.implementation).toBe('return 4');
    expect(findSkillByFunctionName('calculator')?.id).toBe(own.id);
    expect(getSkill(broken.id)?.function_def).toEqual({});
  });

  test('skills travel by file, and a taken name stops no other', () => {
    const { id } = createSkill(skill('travels'));
    // The unknown id is dropped without an error, and the rest keep the order in which they were
    // asked for.
    const exported = exportSkills([id, 'missing', 'builtin_text_tool']);
    expect(exported).toEqual([{ ...skill('travels'), version: '1.0.0' }, expect.objectContaining({ name: 'mine' })]);
    // Two of the four entries collide with skills that still exist. "bare" has no function name,
    // so nothing can collide, and the last has no name for the NOT NULL column.
    const { created, errors } = importSkills([...exported, { name: 'bare' }, { function_def: { name: 'nameless' } }]);
    expect(created).toMatchObject([{ name: 'bare', function_def: {}, source: 'local', enabled: true }]);
    expect(errors).toMatchObject([
      { name: 'travels', reason: '已存在同名工具：travels' },
      { name: 'mine', reason: '已存在同名工具：text_tool' },
      { name: 'nameless', reason: expect.stringContaining('NOT NULL') },
    ]);
  });

  test('a page tries code with the arguments it has', async () => {
    expect(await skillOperations.test('return args.a', '{"a":1}')).toMatchObject({ success: true, result: 1 });
    // Text that does not parse runs the code with empty arguments instead of failing.
    expect(await skillOperations.test('return args', 'no JSON')).toMatchObject({ success: true, result: {} });
  });
});

describe('built-in skills', () => {
  const run = async (fnName: string, args: Record<string, unknown>) => {
    const preset = skillOperations.presets().find(({ function_def }) => function_def.name === fnName);
    const { result, error } = await executeSkillSandbox(preset?.implementation ?? '', args);
    // A failure of the sandbox is put under "failed", to tell it from an "error" field that a
    // skill returns as its ordinary result.
    return result ?? { failed: error };
  };

  // Powers group from the right: 3 ** 2 is 9, 2 ** 9 is 512, and subtracting -1 gives 513. In the
  // fourth row 3 * 2.5 is 7.5, and 7.5 % 4 leaves 3.5. Math.min() without arguments is Infinity,
  // as in JavaScript.
  test.each([
    ['2 + 3 * 4', 14],
    ['Math.sqrt(16)', 4],
    ['2 ** 3 ** 2 - -1', 513],
    ['(1 + 2) * Math.max(1, 2.5, .5) % 4', 3.5],
    ['10 - 4 - 3 / 1.5e0', 4],
    ['1 / 0', Infinity],
    ['parseInt(Math.PI) + Math.min()', Infinity],
  ])('the calculator reads %s', async (expression, result) => {
    expect(await run('calculator', { expression })).toEqual({ expression, result });
  });

  test.each(['Date.now()', 'Math.sqrt', 'Math.constructor("return 1")()', 'toString()', '1 2', '(1', '', '1 +', '"a"'])(
    'the calculator refuses %j',
    async (expression) => {
      // A refusal is a result that the model can read, not a failed run; the dot after the prefix
      // demands that some reason follows.
      expect(await run('calculator', { expression })).toEqual({ error: expect.stringMatching(/^计算失败: ./) });
    },
  );

  test('the others do what they say', async () => {
    expect(await run('get_current_time', { timezone: 'Asia/Shanghai' })).toEqual({
      time: expect.stringMatching(/^\d{4}年.*星期/),
      timezone: 'Asia/Shanghai',
      timestamp: expect.stringMatching(/^\d{4}-.*Z$/),
    });
    // An unknown time zone does end the run, unlike the errors that the other skills return.
    expect(await run('get_current_time', { timezone: 'Mars' })).toEqual({ failed: expect.stringContaining('Mars') });

    const data = '{"items":[{"name":"x"}]}';
    expect(await run('json_tool', { action: 'extract', data, path: 'items.0.name' })).toMatchObject({ result: 'x' });
    // Index 3 is past the end of the list. toEqual ignores undefined properties, so only a result
    // with a value would fail here.
    expect(await run('json_tool', { action: 'extract', data, path: 'items.3.name' })).toEqual({ path: 'items.3.name' });
    expect(await run('json_tool', { action: 'format', data: '{' })).toEqual({ error: expect.any(String) });

    // Two Chinese characters, a space and five letters make 8 characters; the words are counted by
    // the space.
    expect(await run('text_tool', { action: 'count', text: '你好 world' })).toEqual({
      chars: 8,
      words: 2,
      lines: 1,
      cjk_chars: 2,
    });
    // String.replace would expand "$&" to the matched text, and a regular expression would let "."
    // match anything. Both texts have to be taken literally, and both dots replaced.
    const replace = { action: 'replace', text: 'a.b.', find: '.', replace_with: '$&' };
    expect(await run('text_tool', replace)).toEqual({ result: 'a$&b$&' });
    expect(await run('text_tool', { action: 'split', text: 'a,b' })).toEqual({ result: ['a', 'b'] });

    // Equal bounds leave one possible number, which shows that both ends are included.
    expect(await run('random_generator', { type: 'integer', min: 7, max: 7 })).toEqual({ result: 7 });
    // A length of 0 falls back to 16 characters.
    expect(await run('random_generator', { type: 'password', length: 0 })).toEqual({
      result: expect.stringMatching(/^[A-Za-z0-9!@#$%^&*]{16}$/),
    });
  });

  test('a page is read as plain text', async () => {
    // The script holds a bare "<", and its closing tag has another case and a space, so a naive
    // removal of tags would leave code in the text.
    const server = await startServer((request, response) => {
      response.statusCode = request.url === '/' ? 200 : 404;
      response.end('<style>a{}</style><SCRIPT>if (1 < 2) {}</SCRIPT ><h1>标题</h1>\n<p>正文 text</p>');
    });
    const url = `${server.url}/`;
    expect(await run('fetch_webpage', { url })).toEqual({ url, content: '标题 正文 text', truncated: false });
    // The limit counts characters of the extracted text, not of the HTML.
    expect(await run('fetch_webpage', { url, max_length: 2 })).toEqual({ url, content: '标题', truncated: true });
    expect(await run('fetch_webpage', { url: `${url}x` })).toEqual({ error: 'HTTP 404' });
    server.stop();
  });

  // In the second case a script tag with a charset attribute stands before the meta tag; only the
  // meta tag may decide.
  test.each([
    { why: 'its answer', type: 'text/html; charset=GBK', head: '' },
    { why: 'the page itself', type: 'text/html', head: '<script charset="utf-8"></script><meta charset="gb2312">' },
  ])('a page in the encoding that $why names is read', async ({ type, head }) => {
    const server = await startServer((_, response) => {
      response.setHeader('Content-Type', type);
      // The body is joined from raw bytes, since a string passed to end() would be sent as UTF-8.
      response.end(Buffer.concat([Buffer.from(head), Buffer.from('d6d0cec4', 'hex')]));
    });
    expect(await run('fetch_webpage', { url: server.url })).toMatchObject({ content: '中文' });
    server.stop();
  });
});
