/*
 * Pins down the Markdown that htmlToMarkdown makes from small pieces of HTML, one kind of markup
 * to a case. Many inputs are untidy on purpose, with tags left open, mixed case, mismatched cells
 * or late loaded pictures, because real pages look like that. The expected texts fix the spacing
 * as well as the signs, so a change to the order of the conversion steps can show up in a case
 * that seems unrelated.
 */
import { expect, test } from 'vitest';
import { htmlToMarkdown } from './toMarkdown';

// Some cases draw a fine line. A superscript number becomes a power, as in "10^−3", but "4th"
// stays plain and a linked note mark stays a link. Lines of one character go if they hold "1" or
// "中", yet "-", "|" and "*" stay. Four line ends in a row shrink to two, while lines that hold
// blanks are emptied and kept.
test.each([
  {
    why: 'headings and paragraphs',
    html: '<h1 class="a">One</h1><p>two</p><h3>\n  Three</h3>four',
    text: '# One\n\ntwo\n\n### Three\nfour',
  },
  {
    why: 'surroundings',
    html: 'a1<script>x</script><NAV>x</NAV ><header>x</header><!-- <p> -->b2<footer>x',
    text: 'a1b2x',
  },
  {
    why: 'text styles, which need no closed tags',
    html: '<strong>bold</strong> <b class="a">b <i>i</i></b> <img src="a.png"> <em>em</em> <u>u</u> <del>no</del> <s>s</s> <span>sp</span> <b>open',
    text: '**bold** **b *i*** ![](a.png) *em* u ~~no~~ ~~s~~ sp open',
  },
  { why: 'styles around nothing', html: 'one<strong><span> </span></strong>two<b></b>', text: 'one two' },
  {
    why: 'links',
    html: `<a name="x"><a class="b" href="/a?b=1&amp;c=2"> <b>text</b> </a>, <a href="javascript:go()">none</a>, <a href='b'><img src="lost.png"></a>.`,
    text: '[**text**](/a?b=1&c=2), none, .',
  },
  {
    why: 'pictures with and without texts, and those that are loaded late',
    html: `<img src="a.png" alt="it's a"><img alt='' src='b.png'/><img src="wait.gif" alt="c" data-src="c.png"><img data-src="d.png" src="data:,"><img src="wait.gif" data-original="e.png"><img alt="f">`,
    text: `![it's a](a.png)![](b.png)![c](c.png)![](d.png)![](e.png)`,
  },
  {
    why: 'lists',
    html: '<ul>\n<li><p>one</p></li>\n<li>two<ol><li>three</li></ol></li></ul><link href="x">end',
    text: '- one\n\n- twothree\n\nend',
  },
  {
    why: 'code',
    html: '<pre>\n  <code>let a;</code>\n</pre>or <code class="b">b</code>',
    text: '```\n\n`let a;`\n\n```\nor `b`',
  },
  { why: 'quotes', html: 'so:<blockquote><p>one</p> <p> two</p></blockquote>', text: 'so:\n> one\n> two' },
  {
    why: 'tables',
    html: '<table><thead><tr><th>a</th><th>b</td></tr></thead><tr></tr><tr><td><p>c</p><p>d</p></td><td>\n e</td></tr></table>',
    text: '| a | b |\n| --- | --- |\n| c d | e |',
  },
  {
    why: 'paragraphs, items and cells that are left open',
    html: '<p>one<p>two<ul><li>three<li>four</ul><table><tr><td>five<td>six<tr><td>7<td>8</table>',
    text: 'one\n\ntwo\n- three\n- four\n\n| five | six |\n| --- | --- |\n| 7 | 8 |',
  },
  {
    why: 'line breaks and rules without attributes',
    html: 'a1<br>b2<BR />c3<br class="x">d4<hr>e5',
    text: 'a1\nb2\nc3d4\n---\ne5',
  },
  {
    why: 'character references and signs that are no tags',
    html: '&lt;b&gt; &#20013;&#x6587; &amp;amp; 1 < 2 > 1',
    text: '<b> 中文 &amp; 1 < 2 > 1',
  },
  {
    why: 'powers and formulas',
    html: `10<sup>&minus;<b>3</b></sup> m<sup>2</sup>, 4<sup>th</sup><sup><a href="#n">1</a></sup>, <span class="katex"><math><msup><mi>c</mi><mn>2</mn></msup></math>
      <span class="katex-html"><span>c</span><span>2</span></span></span>`,
    text: '10^−3 m^2, 4th[1](#n), c^2',
  },
  { why: 'white space', html: 'one  \r\n\r\n\r\n\r\n \t two\n \n \n\nthree', text: 'one\n\ntwo\n\n\n\nthree' },
  { why: 'lines of one character', html: 'one\n1\n中\n-\n|\n *\ntwo', text: 'one\n-\n|\n*\ntwo' },
])('converts $why', ({ html, text }) => {
  // With an empty map the pictures keep the addresses from the page, such as "a.png". The
  // comparison is exact, so a stray blank or line break at either end fails too.
  expect(htmlToMarkdown(html, new Map())).toBe(text);
});
