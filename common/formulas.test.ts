/*
 * Pins the exact line that formulas from Word, a web page's math markup and raised text each turn
 * into. The Word cases leave out the namespace prefix to stay readable and get it just before the
 * call.
 */
import { expect, test } from 'vitest';
import { writeFormula, writeRaised } from './formulas';

const half = '<f><num><r><t>1</t></r></num><den><r><t>2</t></r></den></f>';

test.each([
  { why: 'half a square', word: `${half}<sSup><e>v</e><sup>2</sup></sSup>`, line: '1/2 v^2' },
  { why: 'a sum over a product', word: '<f><num>a+b</num><den>2a</den></f>', line: '(a+b)/(2a)' },
  { why: 'two above each other', word: '<f><fPr><type val="noBar"/></fPr><num>n</num><den>k</den></f>', line: 'n; k' },
  { why: 'a power of a sum', word: '<sSup><e><d><dPr/><e>a+b</e></d></e><sup>n+1</sup></sSup>', line: '(a+b)^(n+1)' },
  { why: 'roots', word: '<rad><deg/><e>2</e></rad>+<rad><deg>3</deg><e>ab</e></rad>', line: '√2+(ab)^(1/3)' },
  {
    why: 'a sum with its bounds',
    word: '<nary><naryPr><chr val="∑"/></naryPr><sub>i=1</sub><sup>n</sup><e><sSub><e>x</e><sub>i</sub></sSub></e></nary>',
    line: '∑_(i=1)^n x_i',
  },
  {
    why: 'cases',
    word: '<d><dPr><begChr val="{"/><endChr val=""/></dPr><e><eqArr><e>x &lt; 1</e><e>y=2</e></eqArr></e></d>',
    line: '{x &lt; 1; y=2',
  },
])("writes Word's formula of $why", ({ word, line }) => {
  // Tags and ` val` gain `m:`, so `<chr val="∑"/>` is parsed as `<m:chr m:val="∑"/>`. The `&lt;`
  // stays as it is, since character references are not resolved.
  expect(writeFormula(`<oMath>${word}</oMath>`.replace(/<(\/?)/g, '<$1m:').replaceAll(' val', ' m:val'))).toBe(line);
});

test('writes the formula of a web page', () => {
  const page = `<math display="block"><semantics><mrow><mi>x</mi> <mo>=</mo>
    <mfrac><mrow><mo>−</mo><mi>b</mi></mrow><msup><mi>f</mi><mo>′</mo></msup></mfrac><mi>c</mi><mroot><mi>d</mi><mn>3</mn></mroot>
    </mrow><annotation encoding="application/x-tex">x=\\frac</annotation></semantics></math>`;
  // `f′` is two signs, hence its brackets below the fraction. The blank keeps `c` out of the
  // denominator, and the annotation's text is dropped.
  expect(writeFormula(page)).toBe('x=−b/(f′) cd^(1/3)');
});

test('of raised text only what can be reckoned is a power', () => {
  const raised = ['6 ', '-3', 'n', 'n+1', '2n', '[1]', 'th', '2+', '®', '1,2', '注'];
  // `2n` needs brackets, or only the 2 would be raised.
  expect(raised.map(writeRaised)).toEqual(['^6 ', '^-3', '^n', '^(n+1)', '^(2n)', '[1]', 'th', '2+', '®', '1,2', '注']);
});
