/*
 * Checks what becomes of a document that is read through the functions of `./readingThread`: its
 * text, whether pictures are lost, and the code and message of a failure. The input comes from
 * fixtures, from files written to a temporary folder, or from workbooks, Word files and a PDF
 * built in memory. A bad document is expected to give a result with `ok: false`; only an abort is
 * expected to reject. The tests share the folder, so a file name used twice would overwrite the
 * earlier file.
 */
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { deflateSync } from 'node:zlib';
import { utils, write } from '@e965/xlsx';
import JSZip from 'jszip';
import { afterAll, expect, test } from 'vitest';
import { documentOperations, parseDocument, parseDocumentFromBuffer, readFileSmart } from './readingThread';

const folder = mkdtempSync(join(tmpdir(), 'trellisk-documents-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));
const fixture = (name: string) => join(import.meta.dirname, 'fixtures', name);
/**
 * Writes at once and answers the path, so a call can stand right where a path is wanted.
 */
function file(name: string, content: string | Uint8Array): string {
  writeFileSync(join(folder, name), content);
  return join(folder, name);
}

// "plan.doc" counts as having pictures because its format has no names to search for, and then
// they are assumed.
test.each([
  { name: 'plan.docx', text: /工作计划\s+第一季度完成市场调研。Budget: 12 < 20\.\s+负责人\s+王小明/, images: false },
  { name: 'plan.doc', text: /工作计划\s+第一季度.*\s+负责人\s+王小明/, images: true },
  { name: 'plan.pdf', text: /工作计划\s+第一季度.*\s+负责人\s+王小明/, images: false },
  { name: 'picture.docx', text: /配图说明/, images: true },
  { name: 'character-map.pdf', text: /^财务报告二零二四\s*$/, images: false }, // no map of its own from codes to characters
  { name: 'radicals.pdf', text: /^高中贝叶斯\s*$/, images: false }, // it names two characters by radicals that look alike
  { name: 'scores.xlsx', text: /^# s\n姓名,分数\n李雷,98\.5\n"韩,梅",100$/, images: false },
  { name: 'scores.xls', text: /^# s\n姓名,分数\n李雷,98\.5\n"韩,梅",100$/, images: false },
])('$name gives its text and says whether pictures are lost', async ({ name, text, images }) => {
  const result = await parseDocument(fixture(name));
  expect(result).toMatchObject({
    ok: true,
    text: expect.stringMatching(text),
    ext: name.split('.')[1],
    truncated: false,
    features: { hasImages: images },
  });
  // The warning about lost pictures is the only one there is, so it appears exactly when `images`
  // is true.
  expect(result.warnings).toHaveLength(images ? 1 : 0);
});

test('a workbook shows its sheets, however many rows it claims to have', async () => {
  const first = utils.aoa_to_sheet([['a', 'b'], [], ['c']]);
  // Claims 100,000 rows where three are filled. The expected text has neither the blank second row
  // nor commas for the empty cells at the end of a row.
  first['!ref'] = 'A1:C100000';
  const workbook = { SheetNames: ['A', 'B'], Sheets: { A: first, B: utils.aoa_to_sheet([[1]]) } };
  const result = await parseDocumentFromBuffer(write(workbook, { type: 'buffer', bookType: 'xlsx' }), 'xlsx');
  expect(result).toMatchObject({ ok: true, text: '# A\na,b\nc\n\n# B\n1' });
  // A sheet without cells must count as no text, although a workbook's text otherwise names its
  // sheets.
  const empty = write({ SheetNames: ['A'], Sheets: { A: {} } }, { type: 'buffer', bookType: 'xlsx' });
  expect(await parseDocumentFromBuffer(empty, 'xlsx')).toMatchObject({ ok: false, errorCode: 'NO_EXTRACTABLE_TEXT' });
});

test('numbers of a workbook read as Excel shows them', async () => {
  // In the first format the comma divides by 1000 and the escaped point stands before the last
  // digit: 12345678 becomes 12346, shown as 1234.6万. 46306 is the day number of 11 October 2026,
  // and .750005787 of a day is half a second past 18:00. 20261011 lies beyond the last day Excel
  // can show, so it stays a number despite its date format.
  const cells: [shown: string, value: number, format?: string][] = [
    ['1234.6万', 12345678, '0\\.0,"万"'],
    ['-1234.6万', -12345678, '0!.0,万'],
    ['12.35亿', 1234567890, '[>=100000000]0\\.00,,"亿";[>=10000]0\\.0,"万";0'],
    ['-12345678', -12345678, '[>=10000]0\\.0,"万";0'],
    ['202610111234567', 202610111234567],
    ['202610111234567', 202610111234567, '[$-804]General'],
    ['4200123456789012', 4200123456789012, '0'],
    ['5.00', 5, '[$-804]0.00'],
    ['¥5.00', 5, '[$¥-804]0.00'],
    ['1234.50 €', 1234.5, '0.00 [$€-407]'],
    ['4.68元/斤', 4.675, '0.00元"/斤"'],
    ['3个', 3, 'General"个"'],
    ['2026/10/11', 46306, 'm/d/yy'],
    ['2026年10月11日', 46306, 'yyyy年m月d日'],
    ['2026年10月11日', 46306, '[$-F800]dddd\\,\\ mmmm\\ dd\\,\\ yyyy'],
    ['2026.10.11', 46306, 'YYYY.MM.DD'],
    ['20261011', 20261011, 'yyyy/m/d'],
    ['星期日 下午6:00:00.5', 46306.750005787, 'aaaa 上午/下午h:mm:ss.0'],
    ['星期日', 46306, '[$-804]dddd'],
    ['-6:30', -0.2708333, '[h]:mm'],
  ];
  const sheet = utils.aoa_to_sheet(cells.map(([, value]) => [value]));
  // Rows count from 0 here but from 1 in cell addresses. Cells without a format get undefined.
  for (const [row, [, , format]] of cells.entries()) sheet[`A${row + 1}`].z = format;
  const workbook = { SheetNames: ['A'], Sheets: { A: sheet } };
  const bytes = write(workbook, { type: 'buffer', bookType: 'xlsx' });
  // The first line is the sheet's heading, so it is dropped before the lines are compared with the
  // cells one by one.
  expect((await parseDocumentFromBuffer(bytes, 'xlsx')).text.split('\n').slice(1)).toEqual(
    cells.map(([shown]) => shown),
  );

  // Such a workbook counts its days from 1904, which puts the same number 1462 days later: 11
  // October 2026 becomes 12 October 2030.
  const fromMac = write(
    { ...workbook, Workbook: { WBProps: { date1904: true } } },
    { type: 'buffer', bookType: 'xlsx' },
  );
  const { text } = await parseDocumentFromBuffer(fromMac, 'xlsx');
  expect(text).toContain('\n2030/10/12\n');
  // Neither a number too large for a date nor a negative duration may shift with the calendar.
  expect(text).toContain('\n20261011\n');
  expect(text).toContain('\n-6:30');

  // Chinese programs name this date format by number alone
  const byNumber = Buffer.from(
    bytes.toString('latin1').replace('numFmtId="14" fontId', 'numFmtId="31" fontId'),
    'latin1',
  );
  // Both ids have two digits, so the replacement above moved no other byte of the archive.
  expect((await parseDocumentFromBuffer(byNumber, 'xlsx')).text).toContain('\n2026/10/11\n');
});

test('a Word file keeps its powers, formulas and line breaks', async () => {
  // A run is either raised or bold, so the plain ones carry formatting too, which must leave no
  // trace in the text.
  const run = (text: string, isRaised = false) =>
    `<w:r><w:rPr>${isRaised ? '<w:vertAlign w:val="superscript" />' : '<w:b/>'}</w:rPr><w:t>${text}</w:t></w:r>`;
  // The empty control properties stand where Word puts a fraction's formatting; they must add
  // nothing to the text.
  const fraction = (above: string, below: string) =>
    `<m:f><m:fPr><m:ctrlPr/></m:fPr><m:num>${above}</m:num><m:den>${below}</m:den></m:f>`;
  const symbol = (text: string) => `<m:r><w:rPr><w:i/></w:rPr><m:t>${text}</m:t></m:r>`;
  const square = `<m:sSup><m:e>${symbol('v')}</m:e><m:sup>${symbol('2')}</m:sup></m:sSup>`;
  const paragraphs = [
    `${run('10')}${run('-', true)}<w:proofErr w:type="x"/>${run('3', true)}${run(' 米')}`,
    // the paragraph's own mark is raised as well
    `<w:pPr><w:rPr><w:vertAlign w:val="superscript"/></w:rPr></w:pPr>${run('据统计')}${run('[1]', true)}${run('共 5。')}${run('1', true)}`,
    `${run('100')}<w:r><w:br/></w:r>${run('200')}`,
    // some programs name the namespace at each formula
    `<m:oMath xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math">${symbol('a=')}${fraction(square, symbol('r'))}</m:oMath>`,
    `<m:oMathPara><m:oMath>${symbol('b')}<m:r><w:br/></m:r></m:oMath><m:oMath><m:rad><m:deg/><m:e>${fraction(symbol('L'), symbol('g'))}</m:e></m:rad></m:oMath></m:oMathPara>`,
  ];
  const document = `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"
    xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math"><w:body>${paragraphs.map((each) => `<w:p>${each}</w:p>`).join('')}</w:body></w:document>`;
  // The archive holds nothing but this part, without content types, relationships or styles, so
  // the text has to be found by its path alone.
  const bytes = await new JSZip().file('word/document.xml', document).generateAsync({ type: 'nodebuffer' });
  const { text } = await parseDocumentFromBuffer(bytes, 'docx');
  // The raised "-" and "3" are joined behind a single "^", although a proofing mark parts them.
  // Raised text after 计 or 。 is a note rather than a power and stays plain. A fraction gets
  // brackets only under the root, where "√L/g" could be misread.
  expect(text.trim().split('\n\n')).toEqual(['10^-3 米', '据统计[1]共 5。1', '100\n200', 'a=v^2/r', 'b\n√(L/g)']);
});

test('any other file is plain text, cut where it gets too long', async () => {
  // Empty plain text is a success, whereas a binary document without text is a failure. The
  // extension comes back in lower case.
  expect(await readFileSmart(file('empty.TXT', ''))).toEqual({
    ok: true,
    text: '',
    ext: 'txt',
    size: 0,
    parser: 'utf8',
    truncated: false,
  });
  // These four bytes are 中文 in GBK and are not valid UTF-8, so the encoding has to be recognized.
  expect((await readFileSmart(file('gbk.txt', Buffer.from('d6d0cec4', 'hex')))).text).toBe('中文');
  // Exactly 200,000 characters are kept whole; one more, in the next case, brings the cut and the
  // note, which gives the length before it.
  expect(await readFileSmart(file('full', 'x'.repeat(200_000)))).toMatchObject({ truncated: false });
  const { text, truncated } = await readFileSmart(file('long.md', 'x'.repeat(200_001)));
  expect(truncated).toBe(true);
  expect(text).toBe(`${'x'.repeat(200_000)}\n...(truncated, total 200001 chars)`);
});

test('a bad document gives its code and message', async () => {
  const large = file('large.pdf', '');
  // Lengthens the empty file to one byte past the limit, without any content having to be written.
  truncateSync(large, 50 * 1024 * 1024 + 1);
  // The order counts: the expected rows below follow it, and the messages are picked by position.
  const results = await Promise.all([
    parseDocument(join(folder, 'missing.pdf')),
    readFileSmart(folder),
    parseDocument(large),
    parseDocument(file('broken.PDF', 'rubbish')),
    parseDocument(file('broken.docx', 'rubbish')),
    parseDocument(fixture('empty.pdf')),
    parseDocument(fixture('empty.docx')),
    parseDocumentFromBuffer(await readFile(fixture('plan.pdf')), 'PDF'),
  ]);
  // An extension taken from a path is put into lower case, so "broken.PDF" is read as a PDF; one
  // handed over with bytes is used as given, so "PDF" is unsupported. The folder passes the size
  // check and fails when it is read.
  expect(results.map(({ ok, errorCode, parser, ext }) => [ok, errorCode, parser, ext])).toEqual([
    [false, 'READ_ERROR', 'error', 'pdf'],
    [false, 'READ_ERROR', 'error', ''],
    [false, 'TOO_LARGE', 'error', 'pdf'],
    [false, 'PARSE_ERROR', 'error', 'pdf'],
    [false, 'PARSE_ERROR', 'error', 'docx'],
    [false, 'NO_EXTRACTABLE_TEXT', 'pdf', 'pdf'],
    [false, 'NO_EXTRACTABLE_TEXT', 'docx', 'docx'],
    [false, 'UNSUPPORTED_FORMAT', 'unsupported', 'PDF'],
  ]);
  expect(results[0]?.error).toMatch(/^读取文件失败：ENOENT/);
  // One byte too many still rounds to 50.0.
  expect(results[2]?.error).toBe('文件过大（50.0MB），超过 50MB 限制');
});

test('a document past its time fails alone, and an abort rejects', async () => {
  const plan = fixture('plan.pdf');
  // One millisecond is too short to read the file. Running out of time gives an ordinary failure,
  // and the next line shows that later documents are still read.
  expect(await parseDocument(plan, { timeoutMs: 1 })).toMatchObject({ ok: false, errorCode: 'PARSE_ERROR' });
  expect(await parseDocument(plan)).toMatchObject({ ok: true });
  // The signal is aborted before the call, and its own reason must come through.
  await expect(parseDocument(plan, { signal: AbortSignal.abort(new Error('stopped')) })).rejects.toThrow('stopped');
});

test('pages that want only text read the failure in its place', async () => {
  expect(await documentOperations.readFileText(fixture('scores.xls'))).toContain('李雷');
  // The extension is refused before the bytes are looked at, so any three will do.
  expect(await documentOperations.parseBuffer({ buffer: new Uint8Array(3), ext: 'zip' })).toBe(
    '[文档解析失败：不支持的二进制文档扩展名：zip（解析器=unsupported, 扩展名=zip）]',
  );
});

test("under a workbook's name, exported text is read and other bytes are refused", async () => {
  // Gives the same table twice, as tab-separated text and as HTML. "2-3" and "13:30:00" are there
  // because a spreadsheet reader would gladly turn them into a date and a fraction of a day.
  const tables = ([name, score, person]: string[]) => [
    `${name}\t${score}\n${person}\t2-3\t13:30:00`,
    `<meta charset="gb2312"><table><tr><td>${name}</td><td>${score}</td></tr><tr><td>${person}</td><td>2-3</td><td>13:30:00</td></tr></table>`,
  ];
  // One character stands for each GBK byte here, so that writing them as Latin-1 below gives
  // exactly those bytes.
  const inGbk = tables(['\xd0\xd5\xc3\xfb', '\xb7\xd6\xca\xfd', '\xc0\xee\xc0\xd7']);
  // Six inputs in all: both forms in UTF-8, in UTF-16 with a byte order mark, and in GBK. The HTML
  // names gb2312 throughout, so for the first two encodings its declaration is wrong and must not
  // decide.
  for (const bytes of [
    ...tables(['姓名', '分数', '李雷']).flatMap((text) => [Buffer.from(text), Buffer.from(`\uFEFF${text}`, 'utf16le')]),
    ...inGbk.map((text) => Buffer.from(text, 'latin1')),
  ]) {
    expect((await parseDocumentFromBuffer(bytes, 'xls')).text).toMatch(/姓名,分数,?\n李雷,2-3,13:30:00$/);
  }
  // The array keeps each value modulo 256: 77, 208, 83 and so on. As the step is odd, all 256 byte
  // values occur before the sequence repeats.
  const noise = Uint8Array.from({ length: 500 }, (_, index) => 77 + index * 131);
  expect(await parseDocumentFromBuffer(noise, 'xlsx')).toMatchObject({ ok: false, errorCode: 'PARSE_ERROR' });
});

test('a document that unpacks without end is given up at the bound of memory', async () => {
  // 400 MB of blanks, packed twice, make a small file that passes the size limit and only grows
  // when it is unpacked.
  const stream = deflateSync(deflateSync(Buffer.alloc(400 * 1024 * 1024, ' '), { level: 1 }));
  // The page names both filters, so its content has to be inflated twice. There is no
  // cross-reference table; the reader has to find the objects by scanning.
  const pdf = Buffer.concat([
    Buffer.from(`%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R>> endobj
4 0 obj <</Length ${stream.length}/Filter[/FlateDecode/FlateDecode]>> stream\n`),
    stream,
    Buffer.from('\nendstream endobj\ntrailer <</Root 1 0 R>>'),
  ]);
  // Reaching the bound must come back as a result with a message, not as a rejection.
  expect((await parseDocumentFromBuffer(pdf, 'pdf', { memoryLimitMb: 100 })).error).toContain('展开后过大');
});
