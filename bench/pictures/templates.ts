// The text rules on prompts made to be slow, and the user's templates when they are many.
import type { Page } from 'playwright-core';
import { normalizeTemplateContent, renderTemplatePrompt } from '#common/templateText';
import { openAddress, startSignedIn } from '#e2e/signedIn';
import { median } from '../tools';

const LENGTH = 200_000;
const FEW = 30;
const MANY = 1000;
const RUNS = 10;
const ROUNDS = 11;

const filled = (piece: string, length: number) => piece.repeat(length / piece.length);
const PROMPTS: Record<string, (length: number) => string> = {
  'blanks behind "{{"': (length) => `{{${filled(' ', length)}`,
  'opening braces': (length) => filled('{', length),
  'one long name': (length) => `{{a${filled('_ ', length)}b}}`,
  'separators before the last word': (length) => `猫${filled('， ', length)}猫`,
  'empty optional fields': (length) => filled('{{b}}风格，', length),
  'short lines with fields': (length) => filled('一只{{ a }}，\r\n', length),
};

/** The processor's time in milliseconds: on a busy machine the longer of two runs also waits more often. */
function costOf(prompt: string): number {
  const entries = [{ key: 'a' }, { key: 'b', required: false }];
  const start = process.cpuUsage();
  for (let run = 0; run < RUNS; run++) renderTemplatePrompt(normalizeTemplateContent(prompt, entries), { a: '猫' });
  const { user, system } = process.cpuUsage(start);
  return (user + system) / 1000 / RUNS;
}

/** The two take turns, so that whatever else the machine does slows both down. */
async function compare<Case>(measure: (which: Case) => number | Promise<number>, large: Case, small: Case) {
  const values: number[] = [];
  const references: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    values.push(await measure(large));
    references.push(await measure(small));
  }
  return { value: median(values), reference: median(references), unit: 'ms' };
}

/** Runs in the page. Makes a category that is named after their number. */
async function addTemplates(count: number) {
  const category = await api.creativeTemplate.invoke('createCategory', { name: `${count} 个` });
  for (let index = 0; index < count; index++) {
    await api.creativeTemplate.invoke('create', {
      category_id: category.id,
      title: `商品主图 ${index}`,
      description: '上传商品照片，换上干净的场景，适合店铺首图',
      prompt_template: `{{subject}}，{{style}}风格，{{scene}}，${'柔和的侧光，自然投影，'.repeat(15)}`,
      variables: [{ key: 'style', label: '风格', type: 'select', options: ['写实', '国潮', '极简'] }],
    });
  }
}

/** Runs in the page. Answers how long it took from the click on the tab until its cards were painted. */
async function openOwnTab(): Promise<number> {
  const frame = () => new Promise(requestAnimationFrame);
  const show = async (tab: string, sign: string) => {
    document.querySelector<HTMLElement>(`input[value="${tab}"]`)?.click();
    do await frame();
    while (!document.querySelector(sign));
    await frame();
  };
  await show('cloud', 'main li fieldset');
  const start = performance.now();
  await show('local', 'main [data-danger]');
  return performance.now() - start;
}

async function timeOpening(page: Page, count: number): Promise<number> {
  await page.getByRole('tab', { name: `${count} 个`, exact: true }).click();
  await page.getByText(`商品主图 ${count - 1}`, { exact: true }).waitFor();
  return page.evaluate(openOwnTab);
}

export const measurements = [
  ...Object.entries(PROMPTS).map(([kind, make]) => ({
    name: `normalising, filling and cleaning ${LENGTH} characters of ${kind}, beside half of them`,
    run: async () => ({ ...(await compare(costOf, make(LENGTH), make(LENGTH / 2))), aim: 'at most 2.5 times' }),
  })),
  {
    name: `opening "我的模板" with ${MANY} templates until its first cards are painted, beside ${FEW}`,
    async run() {
      const { page, stop } = await startSignedIn();
      for (const count of [FEW, MANY]) await page.evaluate(addTemplates, count);
      await openAddress(page, '/canvas-square');
      await page.getByText('我的模板').click();
      const times = await compare((count) => timeOpening(page, count), MANY, FEW);
      await stop();
      return { ...times, aim: 'at most 3 times' };
    },
  },
];
