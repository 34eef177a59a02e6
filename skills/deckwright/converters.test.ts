import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { copyContent } from '../build.mjs';
import { createZip } from './pptx/zip';
import { needProgram, runProgram, useSkill } from './testing';

const { run, skillFolder, workFolder, writeFiles } = useSkill();
beforeAll(() => copyContent(skillFolder));
beforeEach((context) => needProgram(context, 'python3', 'python3'));

/** PyMuPDF belongs to Debian's own Python, which need not be the first on the PATH. */
const DEBIAN_PYTHON = '/usr/bin/python3';

/** As on Windows, Python does not take UTF-8 for its output by itself. */
function convert(kind: string, file: string, [python = 'python3', ...options]: string[] = []) {
  const script = join(skillFolder, 'scripts/source_to_md', `${kind}_to_md.py`);
  return runProgram(python, [...options, script, file], {
    cwd: workFolder,
    env: { ...process.env, PYTHONIOENCODING: 'ascii' },
  });
}

const fixture = (name: string) => readFileSync(join(__dirname, 'fixtures', name));
const written = (name: string) => readFileSync(join(workFolder, name), 'utf8');
const zip = (entries: Record<string, string>) =>
  createZip(Object.entries(entries).map(([name, text]) => ({ name, data: Buffer.from(text) })));

function docx(body: string, styles = '') {
  const relation = (kind: string, target: string) =>
    `<Relationships><Relationship Id="r1" Type="x/${kind}" Target="${target}"/></Relationships>`;
  return zip({
    '_rels/.rels': relation('officeDocument', '/word/text.xml'),
    'word/_rels/text.xml.rels': relation('styles', 'styles.xml'),
    'word/text.xml': `<document><body>${body}</body></document>`,
    'word/styles.xml': `<styles>${styles}</styles>`,
  });
}

const superscript = '<rPr><vertAlign val="superscript"/></rPr>';

test('an imported Word file gives headings, lists, tables and pictures', async () => {
  writeFiles({ 'in/年度 报告.docx': fixture('report.docx'), 'deck/README.md': '' });
  const { stdout } = await run('project_manager', ['import-sources', 'deck', 'in/年度 报告.docx']);
  expect(stdout).not.toContain('Skipped');
  expect(written('deck/sources/年度 报告.md').split('\n\n')).toEqual([
    '# 年度报告',
    '收入增长了三成。',
    '## 要点',
    '- 华东',
    '1. 先调研',
    '| 区域 |  | 收入 |\n| --- | --- | --- |\n| 华东 | 上海\\|杭州 | 92 |',
    '![](<年度 报告_files/image_1.png>)\n',
  ]);
  expect(written('deck/sources/年度 报告_files/image_1.png')).toContain('PNG');
});

test('a deck gives its slides in the order in which they are shown, with notes and the data of charts', async () => {
  writeFiles({ 'in/演讲.pptx': fixture('talk.pptx') });
  expect(await convert('ppt', 'in/演讲.pptx')).toMatchObject({ status: 0, stdout: expect.stringContaining('演讲.md') });
  expect(written('演讲.md').split('\n\n')).toEqual([
    '<!-- slide 1 -->',
    '## 开场',
    '- 增长\n   - 华东最快',
    '> Notes: 大家好',
    '<!-- slide 2 -->',
    '## 数据',
    '| 区域 | 收入 |\n| --- | --- |\n| 华东 | 92 |',
    '|  | 利润 |\n| --- | --- |\n| 去年 | 12 |\n| 今年 | 15 |',
    '![门店](<演讲_files/image_1.png>)\n',
  ]);
});

test('a deck that the skill has made gives the words of its pages, with notes', async () => {
  const page = (words: string) =>
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1280 720"><title>x</title>${words}</svg>`;
  writeFiles({
    'made/svg_final/1.svg': page(
      '<text>年度&#160;<tspan>报告</tspan></text><g><text>R&amp;D</text></g><text><tspan x="9">100</tspan><tspan x="9" dy="-9">200</tspan></text>',
    ),
    'made/svg_final/2.svg': page(
      '<text>10<tspan dy="-9">6</tspan><tspan dy="9"> 升 H</tspan><tspan dy="6">2</tspan><tspan dy="-6">O</tspan></text>',
    ),
    'made/notes/1.md': '大家好',
  });
  await run('svg_to_pptx', ['made', '-s', 'final', '-o', 'made.pptx']);
  await convert('ppt', 'made.pptx');
  expect(written('made.md')).toBe(
    '<!-- slide 1 -->\n\n年度 报告\nR&D\n100 200\n\n> Notes: 大家好\n\n<!-- slide 2 -->\n\n10^6 升 H2O\n',
  );
  expect(existsSync(join(workFolder, 'made_files'))).toBe(false);
});

test.each([
  {
    why: 'Chinese Word, with tracked changes and a text box that is stored twice',
    name: 'a.docx',
    content: docx(
      '<p><pPr><pStyle val="a3"/></pPr><r><t>概况</t></r></p>' +
        '<p><moveFrom><r><t>旧</t></r></moveFrom><ins><r><t>新</t></r></ins></p>' +
        '<p><Choice><txbxContent><p><t>框</t></p></txbxContent></Choice><Fallback><p><t>框</t></p></Fallback></p>',
      '<style styleId="2"><name val="heading 2"/><pPr><outlineLvl val="1"/></pPr></style>' +
        '<style styleId="a3"><name val="公司标题"/><basedOn val="2"/></style>',
    ),
    text: '## 概况\n\n新\n\n框\n',
  },
  {
    why: 'Word with powers and formulas',
    name: 'g.docx',
    content: docx(
      `<p><pPr>${superscript}</pPr><r><t>10</t></r><r>${superscript}<t>-</t></r><r>${superscript}<t>3</t></r><r><t>, 据</t></r><r>${superscript}<t>[1]</t></r></p>` +
        '<p><oMath><f><fPr/><num><sSup><e><r><t>v</t></r></e><sup><r><t>2</t></r></sup></sSup></num><den><r><t>r</t></r></den></f></oMath></p>' +
        '<p><oMath><rad><deg/><e><f><num>L</num><den>g</den></f></e></rad></oMath></p>',
    ),
    text: '10^-3, 据[1]\n\nv^2/r\n\n√(L/g)\n',
  },
  {
    why: 'ODT with a power and a formula',
    name: 'b.odt',
    content: zip({
      'content.xml':
        '<d><style name="T1"><text-properties text-position="super 58%"/></style>' +
        '<body><h outline-level="2">一</h><list><p>二<s/>x<span style-name="T1">2</span>四</p></list>' +
        '<p><frame><object href="./Object 1"/></frame></p></body></d>',
      'Object 1/content.xml':
        '<math><semantics><mfrac><mi>a</mi><mi>b</mi></mfrac><annotation>a over b</annotation></semantics></math>',
    }),
    text: '## 一\n\n二 x^2四\n\na/b\n',
  },
  {
    why: 'EPUB in the order of its spine',
    name: 'c.epub',
    content: zip({
      'META-INF/container.xml': '<c><rootfile full-path="book/book.opf"/></c>',
      'book/book.opf':
        '<p><item id="a" href="a.html"/><item id="b" href="b%20b.html"/><itemref idref="b"/><itemref idref="a"/></p>',
      'book/a.html': '<p>后</p>',
      'book/b b.html': '<title/><h1>先</h1>',
    }),
    text: '# 先\n\n后\n',
  },
  {
    why: 'HTML in GBK, without its scripts',
    name: 'd.HTM',
    content: Buffer.from(
      '<script>x()</script><li>\xd6\xd0\xce\xc4 &amp; <b>b</b><sup>2</sup><tr><td>1<td><math><mo>&minus;</mo><msqrt><mi>a</mi><mi>b</mi></msqrt></math>',
      'latin1',
    ),
    text: '- 中文 & b^2\n\n1 | −√(ab)\n',
  },
  {
    why: 'a notebook with what its code printed',
    name: 'e.ipynb',
    content: JSON.stringify({
      cells: [{ source: ['# 分析\n', '说明'] }, { cell_type: 'code', source: '6*7', outputs: [{ text: ['42\n'] }] }],
    }),
    text: '# 分析\n说明\n\n```\n6*7\n```\n\n```\n42\n```\n',
  },
  { why: 'LaTeX as it is', name: 'f.tex', content: '\\section{引言}\n\n  $x$\n', text: '\\section{引言}\n\n  $x$\n' },
])('reads $why', async ({ name, content, text }) => {
  writeFiles({ [`in/${name}`]: content });
  expect(await convert('doc', `in/${name}`)).toMatchObject({ status: 0, stderr: '' });
  expect(written(`${name[0]}.md`)).toBe(text);
});

async function expectRefusal(kind: string, file: string, reason: RegExp, python?: string[]) {
  const before = readdirSync(workFolder);
  const { status, stdout, stderr } = await convert(kind, file, python);
  expect({ status, stdout, lines: stderr.trim().split('\n').length }).toEqual({ status: 1, stdout: '', lines: 1 });
  expect(stderr).toMatch(reason);
  expect(readdirSync(workFolder)).toEqual(before);
}

test.each([
  { kind: 'doc', name: '旧.doc', content: 'x', reason: /旧\.doc.*save it as DOCX/ },
  { kind: 'doc', name: 'rich.rtf', content: '{\\rtf1 x}', reason: /save it as DOCX/ },
  { kind: 'doc', name: 'cut.docx', content: fixture('report.docx').subarray(0, 900), reason: /damaged/ },
  { kind: 'doc', name: 'empty.docx', content: docx('<p/><tbl><tr><tc><p/></tc></tr></tbl>'), reason: /no text/ },
  { kind: 'ppt', name: 'old.ppt', content: 'x', reason: /save it as PPTX/ },
  // without its site packages Python finds no PyMuPDF
  { kind: 'pdf', name: 'any.pdf', content: '%PDF', reason: /pip install PyMuPDF/, python: ['python3', '-S'] },
])('$name is refused in one sentence, and nothing is written', async ({ kind, name, content, reason, python }) => {
  writeFiles({ [`in/${name}`]: content });
  await expectRefusal(kind, `in/${name}`, reason, python);
});

test('a PDF gives its text page by page; a scan and a broken one are refused', async (context) => {
  const isInstalled = existsSync('/usr/lib/python3/dist-packages/fitz');
  context.skip(!isInstalled && !process.env.CI, 'needs the Debian package python3-fitz');
  writeFiles({ 'in/broken.pdf': '%PDF-1.4 nothing more' });
  const making = `import fitz
document = fitz.open()
pages = [document.new_page().number for _ in range(2)]
document.save("in/scan.pdf")
for number, words in zip(pages, ["第一页", "第二页"]):
    document[number].insert_text((72, 72), words, fontname="china-s")
document.save("in/text.pdf")`;
  await runProgram(DEBIAN_PYTHON, ['-c', making], { cwd: workFolder });
  await convert('pdf', 'in/text.pdf', [DEBIAN_PYTHON]);
  expect(written('text.md')).toBe('<!-- page 1 -->\n\n第一页\n\n<!-- page 2 -->\n\n第二页\n');
  writeFiles({ 'in/radicals.pdf': fixture('radicals.pdf') });
  await convert('pdf', 'in/radicals.pdf', [DEBIAN_PYTHON]);
  expect(written('radicals.md')).toContain('高中贝叶斯'); // it names two characters by radicals that look alike
  await expectRefusal('pdf', 'in/scan.pdf', /no text/, [DEBIAN_PYTHON]);
  await expectRefusal('pdf', 'in/broken.pdf', /damaged/, [DEBIAN_PYTHON]);
});
