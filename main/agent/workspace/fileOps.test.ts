/*
 * Runs the file tool, its previews and its backups on a real temporary folder, so that outcomes
 * can be read back from the disk. Before a test, a new parent folder with a workspace inside it is
 * made; the parent is where files just beyond the border are put, and both go away afterwards.
 * Tests prepare files with the synchronous functions of node:fs, send an action through
 * runFileOps, then compare the returned object and often the bytes on disk. Failures are expected
 * as returned error texts, not as rejections.
 */
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFileOps } from '../function-skills/scriptFacades';
import { type FileOpsArgs, runFileOps } from './fileOps';
import { backupBeforeWrite, previewFileWrite } from './filePreview';
import { encodeGb18030 } from './gb18030';

// With spy, the real functions keep working but can be replaced for a single call. The test of the
// full disk needs this, as fileOps imports writeFile from the same module.
vi.mock('node:fs/promises', { spy: true });

/**
 * Parent of the workspace. A path such as ../ws2 lands here, still inside what afterEach removes.
 */
let outside: string;
let workspace: string;
beforeEach(() => {
  outside = mkdtempSync(join(tmpdir(), 'trellisk-files-'));
  workspace = join(outside, 'ws');
  mkdirSync(workspace);
});
afterEach(() => rmSync(outside, { recursive: true, force: true }));

const inWorkspace = (name: string) => join(workspace, name);
/**
 * Without options: no caller can abort, and the default time limit applies.
 */
const run = (args: FileOpsArgs) => runFileOps(args, workspace);

test('a model writes, reads, moves and deletes files of its workspace', async () => {
  expect(await run({ action: 'write', path: 'out/a.md', content: '你好' })).toEqual({
    success: true,
    path: inWorkspace('out/a.md'),
  });
  await run({ action: 'append', path: 'out/a.md', content: '!' });
  expect(await run({ action: 'read', path: 'out/a.md' })).toEqual({ content: '你好!', path: inWorkspace('out/a.md') });
  // These four bytes are 中文 in GBK, without any mark, so reading has to recognise the encoding
  // from the bytes.
  writeFileSync(inWorkspace('gbk.txt'), Buffer.from('d6d0cec4', 'hex'));
  expect(await run({ action: 'read', path: 'gbk.txt' })).toMatchObject({ content: '中文' });
  // Unlike write, append creates no parent folder. The rejection of appendFile comes back as a
  // result.
  expect(await run({ action: 'append', path: 'new/b.md', content: 'x' })).toMatchObject({
    error: expect.stringContaining('ENOENT'),
  });

  await run({ action: 'write_json', path: 'data.json', data: { list: [1] } });
  expect(readFileSync(inWorkspace('data.json'), 'utf8')).toBe('{\n  "list": [\n    1\n  ]\n}');
  expect(await run({ action: 'read_json', path: 'data.json' })).toMatchObject({ data: { list: [1] } });

  await run({ action: 'copy', path: 'out/a.md', dest: 'copies/a.md' });
  await run({ action: 'rename', path: 'out/a.md', dest: 'b.md' });
  expect(await run({ action: 'exists', path: 'out/a.md' })).toMatchObject({ exists: false });
  // Size counts bytes: two Chinese characters of three bytes each in UTF-8, plus one for the
  // exclamation mark, make 7.
  expect(await run({ action: 'stat', path: 'b.md' })).toMatchObject({ size: 7, isFile: true, isDirectory: false });
  expect(await run({ action: 'delete', path: 'copies' })).toMatchObject({ success: true });
  expect(existsSync(inWorkspace('copies'))).toBe(false);
  expect(await run({ action: 'delete', path: 'copies' })).toMatchObject({ error: expect.stringContaining('ENOENT') });
});

test('a target that ends in a slash is a folder', async () => {
  mkdirSync(inWorkspace('old'));
  for (const name of ['a', 'b', 'c']) writeFileSync(inWorkspace(name), name);
  // The target folder does not exist yet. The slash makes the tool create it and keep the name of
  // the source.
  expect(await run({ action: 'rename', path: 'a', dest: '归档/' })).toEqual({
    success: true,
    path: inWorkspace('归档/a'),
  });
  await run({ action: 'rename', path: 'old/', dest: '归档/' });
  await run({ action: 'copy', path: 'b', dest: '归档/新/' });
  // The facade for scripts creates no folder for a rename, so the same kind of target fails until
  // the folder is there. It is also synchronous, hence a thrown error instead of a result.
  expect(() => createFileOps(workspace).rename('c', '备份/')).toThrow('ENOENT');
  createFileOps(workspace).rename('c', '归档/');
  // The workspace itself is a valid target folder, so the file returns to the top level.
  await run({ action: 'rename', path: '归档/a', dest: './' });
  expect(readdirSync(workspace, { recursive: true }).sort()).toEqual(
    ['a', 'b', '归档', '归档/c', '归档/old', '归档/新', '归档/新/b'].sort(),
  );
  // The source name is added before the border is checked: ../ becomes a path beside the workspace
  // and is refused.
  for (const action of ['rename', 'copy'])
    expect((await run({ action, path: 'a', dest: '../' })).error).toContain('Write denied');
});

test('a folder written with a slash on both sides gets the new name, and goes into a folder that has it', async () => {
  // Without content, write creates an empty file, and its missing parent folder too.
  for (const path of ['旧名/一.md', '二.md']) await run({ action: 'write', path });
  const rename = async (path: string, dest: string) => (await run({ action: 'rename', path, dest })).path;
  // The target is missing and both sides end in a slash, so the last part is the new name and only
  // its parent gets created.
  expect(await rename('旧名/', '深/新名/')).toBe(inWorkspace('深/新名'));
  // Here the target folder exists, so the source goes into it. It already stands there, which
  // makes this a move onto itself that has to succeed.
  expect(await rename('深/新名/', '深/')).toBe(inWorkspace('深/新名'));
  // Without a slash on the source, a missing target is a folder to move into, not a new name.
  expect(await rename('深/新名', '归档/')).toBe(inWorkspace('归档/新名'));
  // A slash behind the name of a file does not make it a folder: the file moves into the target
  // under its own name.
  expect(await rename('二.md/', '笔记/')).toBe(inWorkspace('笔记/二.md'));
  expect(readdirSync(inWorkspace('归档/新名'))).toEqual(['一.md']);
});

test('a moved file replaces no other, and neither does one that is copied into a folder', async () => {
  for (const path of ['一/图.md', '二/图.md', 'a', 'b']) await run({ action: 'write', path, content: path });
  // Part of the message of expectNoOther, so a failure for another reason does not satisfy the
  // test.
  const taken = { error: expect.stringContaining('目标已存在') };
  for (const action of ['rename', 'copy']) {
    await run({ action, path: '一/图.md', dest: `${action}/` });
    expect(await run({ action, path: '二/图.md', dest: `${action}/` })).toEqual(taken);
    expect(readFileSync(inWorkspace(`${action}/图.md`), 'utf8')).toBe('一/图.md');
    // The rename has moved this file away; the round with copy needs it again.
    await run({ action: 'write', path: '一/图.md', content: '一/图.md' });
  }
  await run({ action: 'rename', path: 'a', dest: '归档' }); // meant as a folder, which is missing
  // The previous line turned a into a file called 归档. Without the check, b would silently take its
  // place, as a rename replaces an existing file.
  expect(await run({ action: 'rename', path: 'b', dest: '归档' })).toEqual(taken);
  // Source and target are the same file by device and inode, so nothing would be lost.
  expect(await run({ action: 'rename', path: 'b', dest: 'b' })).toMatchObject({ success: true });
  // A copy to a target without a slash names the file to replace, so overwriting is allowed here.
  expect(await run({ action: 'copy', path: 'b', dest: '归档' })).toMatchObject({ success: true });
});

// Both byte strings say 中文. The second starts with the mark ff fe, followed by U+4E2D and U+6587
// with the low byte first.
test.each([
  { encoding: 'gb18030', there: 'd6d0cec4' },
  { encoding: 'utf-16le', there: 'fffe2d4e8765' },
])('text goes behind $encoding in the same encoding', async ({ encoding, there }) => {
  writeFileSync(inWorkspace('notes.txt'), Buffer.from(there, 'hex'));
  // Mixes ASCII, simplified and traditional characters, the euro sign, emoji beyond U+FFFF, a rare
  // character and one for private use, which take codes of different lengths in GB18030.
  const added = ',a简繁體€✅😀龘\ue000';
  await run({ action: 'append', path: 'notes.txt', content: added });
  const bytes = readFileSync(inWorkspace('notes.txt'));
  // A fatal decoder throws on malformed bytes. It drops a mark at the start only, so a second one
  // written in front of the added text would show up here.
  expect(new TextDecoder(encoding, { fatal: true }).decode(bytes)).toBe(`中文${added}`);
});

const documents = join(import.meta.dirname, '../../knowledge/reading/fixtures');
test.each(['plan.docx', 'plan.doc', 'scores.xlsx', 'scores.xls', 'plan.pdf', 'radicals.pdf'])(
  'no text takes the place of %s, whatever its name',
  async (fixture) => {
    const before = readFileSync(join(documents, fixture));
    // Under the second name there is no extension to go by, so the content alone must give the
    // document away.
    for (const path of [fixture, '文件']) {
      copyFileSync(join(documents, fixture), inWorkspace(path));
      for (const action of ['write', 'append', 'write_json']) {
        // One object serves all three actions: write and append take content, write_json takes
        // data and would otherwise stop at its missing argument.
        const args = { action, path, content: '# 新', data: {} };
        expect(await previewFileWrite(args, workspace)).toMatchObject({ isBinary: true });
        await backupBeforeWrite(args, workspace);
        expect(await run(args)).toEqual({ error: expect.stringMatching(/只能写入纯文本.*run_command/) });
      }
      expect(readFileSync(inWorkspace(path))).toEqual(before);
    }
    // Neither a .bak copy nor a half-made neighbour may remain after the refusals.
    expect(readdirSync(workspace).sort()).toEqual([fixture, '文件'].sort());
  },
);

const TABLE = '姓名,年龄\r\n张三,30\r\n';
// A case that leaves out encode, text or writtenMark gets plain UTF-8, TABLE or no mark. In the
// last case rows end in CRLF while the break inside the cell is a lone LF, and both kinds have to
// survive.
test.each([
  { why: 'GBK', encode: encodeGb18030, writtenMark: '\ufeff' },
  { why: 'a byte-order mark', encode: (text: string) => Buffer.from(`\ufeff${text}`) },
  {
    why: 'a mark that the model repeats',
    // The old file has a mark and the new text brings one as well; the result must hold exactly
    // one.
    encode: (text: string) => Buffer.from(`\ufeff${text}`),
    writtenMark: '\ufeff',
  },
  { why: 'UTF-16', encode: (text: string) => Buffer.from(`\ufeff${text}`, 'utf-16le') },
  { why: 'breaks inside a cell', text: `${TABLE}李四,"二\n十"\r\n` },
])(
  'a replaced text keeps its form, and the user sees what changes: $why',
  async ({ encode = Buffer.from, text = TABLE, writtenMark = '' }) => {
    const changed = text.replace('30', '31');
    // Models tend to send bare LF, so the text loses its CRLF here and the tool has to restore it.
    const content = writtenMark + changed.replaceAll('\r\n', '\n');
    const args = { action: 'write', path: 'a.csv', content };
    writeFileSync(inWorkspace('a.csv'), encode(text));
    // The preview shows decoded text without the mark and with the breaks restored, so the single
    // difference is 30 becoming 31.
    expect(await previewFileWrite(args, workspace)).toMatchObject({ currentContent: text, newContent: changed });
    await run(args);
    expect(readFileSync(inWorkspace('a.csv'))).toEqual(encode(changed));
    await run({ action: 'append', path: 'a.csv', content: '王五,5\n' });
    // Appending follows the same form: the LF behind 王五,5 is stored as CRLF, in the encoding of
    // the file.
    expect(readFileSync(inWorkspace('a.csv'))).toEqual(encode(`${changed}王五,5\r\n`));
  },
);

const PAGE = '<meta charset="UTF-8"><p>中文';
// A declaration counts only where a reader of that file type would heed it. A gbk inside an HTML
// comment is ignored, but a real gbk meta wins over a later one. Python looks for a coding line in
// the first two lines, so gbk in line three has no effect. A chcp behind rem or echo does not run,
// and text or Markdown files declare nothing. JSON becomes UTF-8 without a declaration.
test.each([
  { path: '页.html', content: PAGE },
  { path: '页.html', content: PAGE, former: Buffer.from('\ufeff旧', 'utf-16le') },
  { path: '页.HTM', content: '<META http-equiv="Content-Type" content="text/html; charset=utf-8">中文' },
  { path: '页.php', content: `<!-- <meta charset="gbk"> -->${PAGE}` },
  { path: '图.svg', content: `<?xml version='1.0' encoding='utf-8'?><text>中文` },
  { path: '页.css', content: '@charset "UTF-8";/* 中文 */' },
  { path: '脚本.py', content: 'print("中文")\n\n# coding: gbk' },
  { path: '运行.bat', content: '@echo off & chcp.com 65001 >nul\necho 中文' },
  { path: '数据.json', content: '"中文"' },
  { path: '页.html', content: `<meta charset="gbk"><textarea>${PAGE}`, isKept: true },
  { path: '脚本.py', content: '#!/usr/bin/python\n# -*- coding: gbk -*-\n# coding: utf-8 中文', isKept: true },
  { path: '运行.cmd', content: 'rem chcp 65001\necho 中文 chcp 65001', isKept: true },
  { path: '说明.txt', content: '<?xml version="1.0" encoding="utf-8"?>中文', isKept: true },
  { path: '说明.md', content: PAGE, isKept: true },
])('a file becomes UTF-8 where its readers expect that of the new text: $path, $content', async (example) => {
  // Unless a case says otherwise, the old file is GB18030, which is what isKept expects to find
  // again.
  const { path, content, former = encodeGb18030('旧'), isKept } = example;
  writeFileSync(inWorkspace(path), former);
  await run({ action: 'write', path, content });
  // Buffer.from writes no mark, so the former UTF-16 page must lose its own as well.
  expect(readFileSync(inWorkspace(path))).toEqual(isKept ? encodeGb18030(content) : Buffer.from(content));
});

// The hint names only what differs from the text as sent. In the second case the new text already
// has CRLF, so just the mark is reported; in the third it brings the mark, so just the breaks are.
// In the fourth, ASCII has the same bytes in GBK and UTF-8, which leaves nothing to tell.
test.each([
  { former: encodeGb18030('旧\r\n'), content: '新\n', kept: 'GBK 编码和 CRLF 换行符' },
  { former: Buffer.from('\ufeff旧\r\n'), content: '新\r\n', kept: '带 BOM 的 UTF-8 编码' },
  { former: Buffer.from('\ufeff旧\r\n'), content: '\ufeff新\n', kept: 'CRLF 换行符' },
  { former: encodeGb18030('旧\n'), content: 'new\r\n', kept: undefined },
  { former: Buffer.from('\ufeff旧\n'), content: '\ufeff新\n', kept: undefined },
])('a write names what it kept, and the way to change it works: $kept', async ({ former, content, kept }) => {
  const write = (path: string) => run({ action: 'write', path, content });
  writeFileSync(inWorkspace('a.txt'), former);
  const { hint } = await write('a.txt');
  // With kept undefined the whole expression is undefined, so the test then demands that there is
  // no hint.
  expect(hint).toEqual(kept && expect.stringContaining(`保持了原来的 ${kept}。`));
  await write('b.txt');
  // Follows the advice of the hint: a new file has no former form to keep, and copy transfers its
  // bytes unchanged.
  await run({ action: 'copy', path: 'b.txt', dest: 'a.txt' });
  expect(readFileSync(inWorkspace('a.txt'), 'utf8')).toBe(content);
});

test('no character is lost in GB18030', () => {
  // Covers U+0080 to U+FFFF. Shifting by 11 bits gives 0x1b exactly for the surrogates D800 to
  // DFFF, which are no characters on their own.
  const points = Array.from({ length: 0xff80 }, (_, index) => index + 0x80).filter((point) => point >> 11 !== 0x1b);
  const encoded = encodeGb18030(String.fromCharCode(...points));
  // The encoder writes a question mark for what it cannot place, and the input holds none because
  // it starts above ASCII.
  expect(new TextDecoder('gb18030', { fatal: true }).decode(encoded)).not.toContain('?');
  expect(new TextDecoder('gb18030').decode(encodeGb18030('\ue81e'))).toBe('龴');
  expect(encodeGb18030('€¥').toString('hex')).toBe('80a3a4'); // as Windows has them
});

test('no text is given the name of a document that it cannot be', async () => {
  // The formats of zipped Office files and PDF are refused in any letter case. The older .doc and
  // .xls may hold plain text, and docx without a dot is just a name.
  for (const path of ['周报.docx', 'a.XLSX', 'a.pptx', 'a.Pdf', 'a.doc', 'a.xls', 'a.svg', 'docx'])
    await run({ action: 'write', path, content: '<p>' });
  expect(readdirSync(workspace).sort()).toEqual(['a.doc', 'a.svg', 'a.xls', 'docx']);
});

test('nothing outside the workspace is written, and nothing happens without a target', async () => {
  // Its path begins with the whole path of the workspace, so a comparison of mere prefixes would
  // let it through.
  writeFileSync(join(outside, 'ws2'), 'keep');
  const denied = { error: expect.stringMatching(/^Write denied: path ".*" is outside workspace ".*"$/) };
  expect(await run({ action: 'write', path: '../ws2', content: '' })).toEqual(denied);
  expect(await run({ action: 'delete', path: join(outside, 'ws2') })).toEqual(denied);
  // Moving a file takes it away from where it was, so the source has to be inside as well, not
  // only the target.
  expect(await run({ action: 'rename', path: '../ws2', dest: 'mine' })).toEqual(denied);
  // Reading is not confined to the workspace.
  expect(await run({ action: 'read', path: '../ws2' })).toMatchObject({ content: 'keep' });

  expect(await run({ action: 'delete' })).toEqual({ error: '缺少 path 参数' });
  // Plain property access would find toString on the prototype of the action table and call it.
  expect(await run({ action: 'toString', path: '.' })).toEqual({ error: '未知操作: toString' });
  expect(existsSync(workspace)).toBe(true);
  // This device never ends, so it must be refused before reading starts.
  expect(await run({ action: 'read', path: '/dev/zero' })).toEqual({ error: 'Not a regular file: /dev/zero' });
});

test('a model finds its way through folders', async () => {
  mkdirSync(inWorkspace('sub'));
  // The index serves as size and as time: old.pptx has 0 bytes and is the oldest, note.txt has 3
  // and is the newest.
  for (const [index, name] of ['old.pptx', 'deck.PPTX', 'new.pptx', 'sub/note.txt'].entries()) {
    writeFileSync(inWorkspace(name), 'x'.repeat(index));
    utimesSync(inWorkspace(name), 1000 + index, 1000 + index);
  }
  // Points to nothing, so stat fails on it; the list has to show it nevertheless.
  symlinkSync('nowhere', inWorkspace('broken'));

  const { entries } = (await run({ action: 'list' })) as { entries: { name: string }[] };
  expect(entries.map(({ name }) => name).sort()).toEqual(['broken', 'deck.PPTX', 'new.pptx', 'old.pptx', 'sub']);
  // Glob ignores letter case and therefore counts deck.PPTX, while find_latest below compares the
  // extension exactly and leaves it out.
  expect(await run({ action: 'glob', pattern: '*.p?tx' })).toMatchObject({ count: 3 });
  expect(await run({ action: 'find_latest', extension: '.pptx' })).toMatchObject({
    found: true,
    file: { name: 'new.pptx', path: inWorkspace('new.pptx') },
    all: [{ name: 'new.pptx' }, { name: 'old.pptx' }],
  });
  expect(await run({ action: 'find_latest', path: 'sub', extension: '.pptx' })).toEqual({
    found: false,
    message: `No matching files in ${inWorkspace('sub')}`,
    path: inWorkspace('sub'),
  });
  rmSync(inWorkspace('broken'));
  for (const name of ['old.pptx', 'deck.PPTX']) rmSync(inWorkspace(name));
  // The order of a folder listing is not fixed, so either entry may come first. That also decides
  // whether the child is indented by a bar or by spaces.
  expect((await run({ action: 'tree', path: '.' })).tree).toMatch(/^(├── new|└── sub)/);
  expect((await run({ action: 'tree', path: '.' })).tree).toMatch(/(│ {3}| {4})└── note\.txt \(3B\)/);
});

test('long folders and long texts are cut', async () => {
  for (let index = 0; index < 600; index++) writeFileSync(inWorkspace(`${index}`), '');
  expect(await run({ action: 'tree' })).toMatchObject({ count: 500, truncated: true });
  // One byte plus two million characters of three bytes gives the 6,000,001 expected below.
  writeFileSync(inWorkspace('big'), `a${'字'.repeat(2_000_000)}`);
  const big = await run({ action: 'read', path: 'big' });
  expect(big).toMatchObject({ truncated: true, size: 6_000_001 });
  // The cut may not leave half a character, which would appear as a replacement sign at the end.
  expect(big.content).toMatch(/^a字+$/);
  expect(await run({ action: 'read_json', path: 'big' })).toMatchObject({ error: expect.stringContaining('超过 1MB') });
});

test('the user sees what a write would do', async () => {
  writeFileSync(inWorkspace('text'), 'old\n');
  // The zero byte marks this as no text.
  writeFileSync(inWorkspace('binary'), Buffer.from([1, 0, 2]));
  // Above the 200,000 bytes up to which a preview shows content.
  writeFileSync(inWorkspace('large'), 'x'.repeat(300_000));
  const preview = (action: string, path: string) => previewFileWrite({ action, path, content: 'new' }, workspace);
  expect(await preview('append', 'text')).toMatchObject({
    path: inWorkspace('text'),
    exists: true,
    currentContent: 'old\n',
    newContent: 'old\nnew',
  });
  expect(await preview('write', 'missing')).toMatchObject({ exists: false, newContent: 'new' });
  // A folder does not count as an existing file, since no write could replace it.
  expect(await preview('write', '.')).toMatchObject({ exists: false });
  expect(await preview('write', 'binary')).toMatchObject({ exists: true, isBinary: true });
  expect(await preview('write', 'large')).toMatchObject({ exists: true, tooLarge: true });
  expect((await preview('write', 'large'))?.currentContent).toBeUndefined();
  expect(await preview('delete', 'text')).toBeUndefined();
});

test('no write looks at what may be another computer, unless it is the own folder there', async () => {
  writeFileSync(join(outside, 'text'), 'old');
  // A path with two leading slashes names a network share on Windows; elsewhere it leads to the
  // same local file.
  const [there, own] = [`/${join(outside, 'text')}`, `/${inWorkspace('text')}`];
  // Resolving a path would already contact the other computer, so the spy proves that it did not
  // happen.
  const look = vi.spyOn(realpathSync, 'native');
  // The file does exist, yet the preview leaves it unknown instead of looking.
  expect(await previewFileWrite({ action: 'write', path: there }, workspace)).toMatchObject({ exists: false });
  for (const path of [there, '\\\\host\\share']) {
    for (const action of ['write', 'delete']) expect((await run({ action, path })).error).toContain('Write denied');
  }
  expect(look).not.toHaveBeenCalled();
  expect(await run({ action: 'write', path: own })).toMatchObject({ success: true });
});

test('a file that gets replaced is kept beside the new one', async () => {
  writeFileSync(inWorkspace('full'), 'old');
  writeFileSync(inWorkspace('empty'), '');
  // An empty file has nothing worth a copy, and a missing one must not make the backup reject.
  for (const path of ['full', 'empty', 'missing']) await backupBeforeWrite({ action: 'write', path }, workspace);
  expect(readFileSync(inWorkspace('full.bak'), 'utf8')).toBe('old');
  expect(existsSync(inWorkspace('empty.bak'))).toBe(false);
});

test('a link leads no write out of the workspace, and can itself be deleted', async () => {
  writeFileSync(join(outside, 'mine.txt'), 'mine');
  symlinkSync(outside, inWorkspace('out'));
  // Leads to a file beside the workspace that does not exist yet; an append that followed the link
  // would create it there.
  symlinkSync('../new.txt', inWorkspace('dangling'));
  const attempts: FileOpsArgs[] = [
    { action: 'write', path: 'out/mine.txt' },
    { action: 'append', path: 'dangling' },
    { action: 'mkdir', path: 'out/a/b' },
    { action: 'delete', path: 'out/mine.txt' },
    { action: 'rename', path: 'out/mine.txt', dest: 'taken.txt' },
  ];
  for (const args of attempts) expect((await run(args)).error).toContain('Write denied');
  // Even with a slash behind it, only the link goes. Following it would delete the parent folder
  // together with the workspace.
  expect(await run({ action: 'delete', path: 'out/' })).toMatchObject({ success: true });
  expect(readdirSync(outside).sort()).toEqual(['mine.txt', 'ws']);
});

test('a full disk leaves the old file whole', async () => {
  writeFileSync(inWorkspace('a.txt'), 'old');
  // Only the next call is replaced: it leaves two characters behind and then fails, like a disk
  // that fills halfway.
  vi.mocked(writeFile).mockImplementationOnce(async (path) => {
    writeFileSync(path as string, 'ha');
    throw new Error('ENOSPC');
  });
  expect(await run({ action: 'write', path: 'a.txt', content: 'half' })).toEqual({ error: 'ENOSPC' });
  // The fragment was written beside the target and is cleaned up, so the listing shows the old
  // file alone.
  expect([readdirSync(workspace), readFileSync(inWorkspace('a.txt'), 'utf8')]).toEqual([['a.txt'], 'old']);
});

// The first two could take practically forever if turned into a backtracking regular expression.
// The third shows that brackets stand for themselves and A matches a: the star takes 198 letters,
// A and the question mark one each, then (1). follows and the last star takes txt.
test.each([
  ['(?+)+!', 0],
  [`${'*?'.repeat(25)}!`, 0],
  ['*A?(1).*', 1],
])('the pattern %s comes to an end', async (pattern, count) => {
  writeFileSync(inWorkspace(`${'a'.repeat(200)}(1).txt`), '');
  expect(await run({ action: 'glob', pattern })).toMatchObject({ count });
});
