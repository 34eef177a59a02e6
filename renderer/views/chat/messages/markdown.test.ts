/*
 * Checks how a reply's text becomes blocks, HTML, links and prompts, using plain strings and no
 * page, so nothing is sanitised or drawn here. Blocks that `splitBlocks` returns are fed back into
 * it, as happens while a reply grows, and `createContext` likewise remembers blocks between calls.
 * The tests of `toHtml` compare exact strings, so a change in the HTML that marked writes fails
 * them too.
 */
import { expect, test } from 'vitest';
import { languageOf } from './codeLanguages';
import { splitLines } from './codeLines';
import { findJumpLinks } from './jumpLinks';
import { createContext, definitionsIn, extractImagePathsFromMarkdown, promptOf, splitBlocks, toHtml } from './markdown';

/**
 * Holds what is hard to cut: two kinds of list in a row, an empty line inside a fence, and a
 * `details` element whose empty lines make the parser end its HTML early.
 */
const REPLY = `# 标题

1. 一

2. 二
- 三

| a | b |
| - | - |
| 1 | 2 |

\`\`\`js
const a = 1;

// 空行在代码里
\`\`\`
<details>

里面的**文字**

</details>

最后一段
还没完`;

test('a growing text has the same blocks as the whole one', () => {
  let blocks: string[] = [];
  // Steps of three characters also stop inside fences and tags. Each round reads the last two
  // known blocks again, since later text can still change them.
  for (let length = 0; length < REPLY.length; length += 3) blocks = splitBlocks(REPLY.slice(0, length), blocks);
  blocks = splitBlocks(REPLY, blocks);
  expect(blocks).toEqual(splitBlocks(REPLY));
  expect(blocks.join('')).toBe(REPLY);
  expect(blocks.filter((block) => block.includes('details'))).toHaveLength(1); // one element, one block
  // This text does not begin with the settled blocks, so they are dropped.
  expect(splitBlocks('别的', blocks)).toEqual(['别的']);
});

test('a long list is drawn in pieces, unless their numbers would go wrong', () => {
  const list = (numberOf: (index: number) => number) =>
    Array.from({ length: 50 }, (_, index) => `${numberOf(index)}. 项\n\n`).join('');
  const blocks = splitBlocks(list((index) => index + 3));
  // Cuts fall before items 20 and 40, counted from 0, which carry the numbers 23 and 43.
  expect(blocks.map((block) => Number.parseInt(block, 10))).toEqual([3, 23, 43]);
  expect(blocks.join('')).toBe(list((index) => index + 3));
  // Item 20 says 1 where 1 + 20 = 21 is expected, so no cut is made: a second piece would start
  // again at 1.
  expect(splitBlocks(list(() => 1))).toHaveLength(1);
});

test('quotations without end are shown as they are written', () => {
  // Every `>` takes the lexer one call deeper until it throws. `splitBlocks` then returns the text
  // as one block, and `toHtml` returns it as code without a language.
  const text = `${'> '.repeat(20_000)}a`;
  expect(splitBlocks(text)).toEqual([text]);
  expect(toHtml(text)).toEqual({ language: '', code: text });
});

// Each `html` is the inside of a single paragraph. In the first case the path's backslashes are
// escaped before parsing, while `\*` outside it is still Markdown and loses its backslash.
test.each([
  {
    why: 'a drive path keeps its backslashes',
    text: 'C:\\Users\\me\\.config\\a.txt 和 \\*',
    html: 'C:\\Users\\me\\.config\\a.txt 和 *',
  },
  { why: 'in bold type too', text: '**C:\\a\\.b**', html: '<strong>C:\\a\\.b</strong>' },
  { why: 'and in code', text: '`C:\\a\\.b`', html: '<code>C:\\a\\.b</code>' },
  {
    why: 'an address ends where a Chinese sentence goes on',
    text: '见 https://a.cn/b?c=1，https://d.cn。',
    html: '见 <a href="https://a.cn/b?c=1">https://a.cn/b?c=1</a>，<a href="https://d.cn">https://d.cn</a>。',
  },
  {
    why: 'bold type ends and begins without spaces',
    text: '**一句。**下一句，他说**“好”**，再**`x`**吧',
    html: '<strong>一句。</strong>下一句，他说<strong>“好”</strong>，再<strong><code>x</code></strong>吧',
  },
  {
    why: 'and several in one sentence',
    text: '**甲**，**乙**（**丙:**丁）',
    html: '<strong>甲</strong>，<strong>乙</strong>（<strong>丙:</strong>丁）',
  },
  { why: 'and its underscores', text: 'C:\\proj\\__init__.py', html: 'C:\\proj\\__init__.py' },
  { why: 'only two tildes strike', text: '3~5天，费用100~200元，~~旧~~', html: '3~5天，费用100~200元，<del>旧</del>' },
  { why: 'a footnote is text', text: '[^1]: 来源', html: '[^1]: 来源' },
  { why: 'endless spaces are one', text: `a${' '.repeat(200_000)}b`, html: 'a b' },
  { why: 'a line break stays one', text: 'a\nb', html: 'a<br>b' },
  {
    why: 'a name that HTML doesn’t know is text',
    text: 'git clone <repo-url>，返回 Map<String, List<T>>，用 `<a-b>`、<Foo /> 和 \\<x>',
    html: 'git clone &lt;repo-url&gt;，返回 Map&lt;String, List&lt;T&gt;&gt;，用 <code>&lt;a-b&gt;</code>、&lt;Foo /&gt; 和 &lt;x&gt;',
  },
  {
    why: 'but no tag, no address, and nothing that is closed',
    text: '<b>a</b><br><me@a.cn> <answer>42</answer> <svg><path d="M0"/></svg>',
    html: '<b>a</b><br><a href="mailto:me@a.cn">me@a.cn</a> <answer>42</answer> <svg><path d="M0"/></svg>',
  },
])('$why', ({ text, html }) => {
  // The empty comment is what `toHtml` puts behind a bare address to end the link there.
  expect(String(toHtml(text)).replaceAll('<!---->', '').trim()).toBe(`<p>${html}</p>`);
});

test('an entry of a list may be nothing but a name in angle brackets', () => {
  // The unknown names must be escaped before the blocks are read, or the nested list would be lost
  // in raw HTML. `<br>` is known to HTML and stays a tag.
  expect(toHtml('- <input-file>\n  - <T>\n- <br>')).toBe(
    '<ul>\n<li>&lt;input-file&gt;<ul>\n<li>&lt;T&gt;</li>\n</ul>\n</li>\n<li><br></li>\n</ul>\n',
  );
});

test('the tags around a reply stay out of sight while it grows and after, and code closes none', () => {
  const inContext = createContext();
  // A block that is only code gives an object instead of HTML, so just the first block is compared
  // below.
  const shown = (reply: string, isGrowing: boolean) =>
    inContext(splitBlocks(reply), isGrowing).map((block) => String(toHtml(block)).replace(/<\/?answer>/g, ''));
  const reply = '<answer>用 <config>\n\n```xml\n<config></config>\n```\n\n好</answer>';
  expect(shown(reply, false)[0]).toBe('<p>用 &lt;config&gt;</p>\n');
  // The first 24 characters end at "```x", before any `</answer>`. Because the reply is growing,
  // its first tag counts as closed; `<config>` does not.
  expect(shown(reply.slice(0, 24), true)[0]).toBe('<p>用 &lt;config&gt;</p>\n');
});

test('paths and addresses end where their text does', () => {
  const text =
    '看 C:\\图\\壶.png，然后 E:\\报告（终版）.docx（已存） "D:\\b" c:\\no HTTPS://no (https://a.cn/x) http://b.cn/y。以及「https://c.cn」';
  // （终版） belongs to its path because `.docx` follows, while （已存） has no dot or backslash behind
  // it. Drive letters and schemes match only as written, so `c:\` and `HTTPS:` are passed over.
  const links = findJumpLinks(text);
  expect(links.map(({ link, type }) => `${type} ${link}`)).toEqual([
    'local C:\\图\\壶.png',
    'local E:\\报告（终版）.docx',
    'local D:\\b',
    'external https://a.cn/x',
    'external http://b.cn/y',
    'external https://c.cn',
  ]);
  expect(links.every(({ link, end }) => text.slice(0, end).endsWith(link))).toBe(true);
});

test('only real definitions of links are shared between blocks', () => {
  // Both lines look like definitions, but words behind an address must be a quoted title, so the
  // parser takes the first for a paragraph.
  expect(definitionsIn(splitBlocks('[1]: 张三 等，某书\n\n[2]: https://a.cn'))).toBe('[2]: https://a.cn');
});

test('the pictures of a reply are those that lie on this machine', () => {
  const addresses = ['local-file://img?rel=images%2Fa.png', 'local-file://img?p=%2Fb%20c.png', 'local-file://img'];
  const others = ['C:\\x\\d.png', '/e.png', 'https://a.cn/f.png', 'data:image/png;base64,AA'];
  const text = [...addresses, ...others].map((address) => `![图](${address})`).join('\n');
  // The third address names neither `p` nor `rel` and gives nothing, as do web and data addresses.
  expect(extractImagePathsFromMarkdown(text)).toEqual(['images/a.png', '/b c.png', 'C:\\x\\d.png', '/e.png']);
});

test('code is coloured in the language that is named, and otherwise not at all', () => {
  expect(['JS', 'css', 'c++', '', 'x'].map(languageOf)).toEqual(['javascript', 'css', 'cpp', undefined, undefined]);
});

test('coloured code is cut between lines, and colours run on', () => {
  const lines = Array.from({ length: 120 }, (_, index) => `line ${index}\n`).join('');
  const pieces = splitLines(`<span class="hljs-comment">${lines}</span>`, true);
  expect(pieces).toHaveLength(3);
  // No piece may begin or end outside the span, or its colour would be lost or spill over.
  for (const piece of pieces) expect(piece).toMatch(/^<span class="hljs-comment">line [\s\S]*<\/span>$/);
  expect(splitLines(lines).join('')).toBe(lines);
  // Empty code still gives one piece, not none.
  expect(splitLines('')).toEqual(['']);
});

test.each([
  { why: 'a picture alone gives its name', reply: '![一只猫](local-file://img?p=a.png)', prompt: '一只猫' },
  { why: 'and several their names once', reply: '![猫](a.png)\n\n![狗](b.png)\n![猫](c.png)', prompt: '猫\n狗' },
  {
    why: 'pictures are left out of a text, whose other marks stay',
    reply: '**一**\n\n![图](C:\\a (1).png)\n\n- 二 ![图](b.png)\n- [三](c)',
    prompt: '**一**\n\n- 二 \n- [三](c)',
  },
])('for a prompt, $why', ({ reply, prompt }) => {
  // In the last case a picture alone on its line takes the line breaks along, but one behind other
  // text leaves the space before it.
  expect(promptOf(reply)).toBe(prompt);
});
