// The way from a request to a finished presentation, with the commands exactly as the skill's instructions give them.
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { estimateTokens } from '#main/agent/context/promptBudget';
import { readZip } from '#skills/deckwright/testing';
import { waitFor } from '../application';
import { type Call, files, startDeckAgent, USE_SKILL } from './deckAgent';
import { readShipped } from './deckFiles';

/**
 * One agent serves the three tests, and they depend on their order: the first creates the project
 * and sets project_path, the second fills it with ten pages, the third changes those pages. A
 * later test run alone would have no project to work in.
 */
let agent: Awaited<ReturnType<typeof startDeckAgent>>;
let project_path: string;

beforeAll(async () => {
  agent = await startDeckAgent();
});
afterAll(() => agent.stop());

const inProject = (name: string) => join(project_path, name);
const read = (name: string) => files('read', join(agent.skillDir, name));
const tool = (name: string) => agent.command(name, { project_path });
const readState = () => files('read_json', inProject('run_state.json'));
const writeState = (current_step: string) =>
  files('write_json', inProject('run_state.json'), { data: { current_step } });
const findExport = () => files('find_latest', inProject('exports'), { extension: '.pptx' });

/**
 * Takes the JSON answer of findExport and opens the presentation at file.path as a zip. Both lists
 * keep the order in which readZip gives the entries, and the comparisons with stems and with
 * pages[0] below rest on that order. The notes pattern allows no further slash, so entries in a
 * subfolder such as _rels are not counted as notes.
 */
async function readDeck(found = '') {
  const entries = await readZip(readFileSync(JSON.parse(found).file.path));
  const texts = (pattern: RegExp) => entries.filter(({ name }) => pattern.test(name)).map(({ data }) => String(data));
  return { pages: texts(/media\/.*\.svg$/), notes: texts(/notesSlides\/[^/]+\.xml$/) };
}

test('a long report is read to its end, and stays where it is while a copy enters the new project', async () => {
  const { command, play, application, workspace } = agent;
  const file = join(application.userData, '..', '年度 报告.html');
  // The thousand paragraphs make the text long enough for three parts. The conclusion stands only
  // at the very end, so finding it shows that the reading got there. The quotes in the paragraphs
  // also have to survive the JSON of the answers.
  writeFileSync(file, `<h1>年度报告</h1>${'<p>各区域的"收入"都在稳步增长。</p>'.repeat(1000)}<p>结论在最后一行。</p>`);
  // Each inner array is one round of calls, and the answers come back in the same shape. The
  // fourth round holds the three read_text calls, so parts has one answer for each n.
  const [, , , parts = []] = await play(`把 ${file} 做成 PPT`, [
    [USE_SKILL],
    [command('preflight')],
    [command('doc_to_md', { file })],
    [1, 2, 3].map((n) => command('read_text', { file: '年度 报告.md', n })),
    [command(' init ', { project_name: '年度 汇报', format: 'ppt169' })],
  ]);
  expect(parts[0]).toContain('part 1 of 3');
  // Without the m flag, ^ and $ match only at the ends of the whole text, so just the first line
  // and the final line break go: "head\nabc\n" becomes "abc". The joined parts must then equal the
  // file, with nothing lost or repeated at the cuts.
  const printed = parts.map((part) => JSON.parse(part).stdout.replace(/^.*\n|\n$/g, '')).join('');
  expect(printed).toBe(readFileSync(join(workspace, '年度 报告.md'), 'utf8'));
  expect(printed).toContain('结论在最后一行');

  // The folder's name is settled by the init command, so it is looked up on the disk.
  project_path = join(workspace, 'projects', readdirSync(join(workspace, 'projects'))[0] ?? '');
  // The value of file closes and opens a quote in its middle, so that one quoted place in the
  // command line passes two paths, the report and its Markdown.
  await play('继续', [
    [USE_SKILL, files('glob', 'projects')],
    [command('import-sources', { project_path, file: `${file}" "年度 报告.md` })],
    [files('write', inProject('digest.md'), { content: '结论在最后一行。' }), writeState('step_4_strategist')],
  ]);
  expect(readdirSync(inProject('sources')).sort()).toEqual(['年度 报告.html', '年度 报告.md']);
  expect(existsSync(file)).toBe(true);
});

test('ten pages take one turn from the confirmation to the file, and little reading before the first', async () => {
  // Page index draws charts[index]. After the tenth page forPage(10) still reads one chart more,
  // so at least eleven names are needed here.
  const charts = ['kpi_cards', ...Object.keys(JSON.parse(readShipped('templates/charts/charts_index.json')).charts)];
  // Index 0 gives "01_第1页" and index 9 gives "10_第10页"; the leading zero keeps the order of names
  // the order of pages.
  const stems = Array.from({ length: 10 }, (_, index) => `${String(index + 1).padStart(2, '0')}_第${index + 1}页`);
  const forPage = (index: number) => [
    files('read', inProject('spec_lock.md')),
    read(`templates/charts/${charts[index]}.svg`),
  ];
  // Stands in for a filled-in template: lines that begin with ">" are emptied, and the rest is
  // written to the project as it is.
  const skeleton = (name: string) =>
    files('write', inProject(`${name}.md`), {
      content: readShipped(`templates/${name}_reference.md`).replace(/^>.*/gm, ''),
    });
  // The rounds before the first page is written. Their number also decides which answers count
  // towards the token limit below.
  const preparing: Call[][] = [
    [USE_SKILL, readState()],
    [
      ...['references/strategist.md', 'templates/design_spec_reference.md', 'templates/spec_lock_reference.md'].map(
        read,
      ),
      files('read', inProject('digest.md')),
      files('read_json', join(agent.skillDir, 'templates/charts/charts_index.json')),
      files('glob', join(agent.skillDir, 'templates/icons/tabler-outline'), { pattern: 'rocket.svg' }),
    ],
    [skeleton('design_spec'), skeleton('spec_lock')],
    [
      files('stat', inProject('design_spec.md')),
      ...['executor-base', 'shared-standards', 'executor-consultant-top'].map((name) => read(`references/${name}.md`)),
      ...forPage(0),
      writeState('step_6_executor'),
    ],
  ];
  // Each round writes one page and already reads what the next one needs, so ten pages take ten
  // rounds. What the first page needs is read in the last preparing round.
  const drawing = stems.map((stem, index) => [
    files('write', inProject(`svg_output/${stem}.svg`), {
      content: readShipped(`templates/charts/${charts[index]}.svg`),
    }),
    ...forPage(index + 1),
  ]);
  const notes = stems.map((stem) => `# ${stem}\n\n现在讲${stem}。\n`).join('\n---\n\n');
  const results = await agent.play('可以', [
    ...preparing,
    ...drawing,
    [tool('svg_quality_checker')],
    [files('write', inProject('notes/total.md'), { content: notes }), readState()],
    [tool('total_md_split'), writeState('step_7_export')],
    [files('glob', inProject('notes'), { pattern: '*.md' })],
    [tool('finalize_svg')],
    [files('glob', inProject('svg_final'), { pattern: '*.svg' })],
    [tool('svg_to_pptx')],
    [findExport()],
    [writeState('step_7_export')],
  ]);
  // Counts what the tools answered in the four preparing rounds, the reading for the first page
  // included; the drawing is not measured.
  expect(estimateTokens(results.slice(0, preparing.length).flat().join(''))).toBeLessThanOrEqual(16_000);
  // Counted from the end, round -6 lists the notes and round -4 the final pages. Eleven notes are
  // the ten split ones and total.md itself. A round added after the drawing shifts these
  // positions.
  expect([-6, -4].map((round) => JSON.parse(results.at(round)?.[0] ?? '').count)).toEqual([11, 10]);
  const deck = await readDeck(results.at(-2)?.[0]);
  expect(readdirSync(inProject('exports'))).toEqual([expect.stringMatching(/^年度经营汇报_\d+_\d+\.pptx$/)]);
  expect(deck.pages).toHaveLength(10);
  expect(deck.pages.join()).not.toContain('data-icon');
  // The pattern takes the stem out of each note, as "01_第1页" out of "现在讲01_第1页。", so this checks
  // the order of the notes as well as their number.
  expect(deck.notes.map((note) => /现在讲(.*?)。/.exec(note)?.[1])).toEqual(stems);
});

test('an ordered picture, a changed page and a new colour pass the checker and reach the file', async () => {
  // The order is taken from the instructions themselves, so a change there is tried here too. The
  // dot matches no line break, so the example has to stay on one line.
  const example = /\{"action":"generate".*\}/.exec(readShipped('references/image-generator.md'))?.[0] ?? '';
  const model = { model_provider_id: 'cloud:default', model_id: 'gpt-image-1' };
  const order = { ...JSON.parse(example.replace('<project_path>', project_path)), ...model, prompt: '港口' };
  await agent.play('封面配一张图', [[USE_SKILL], [{ name: 'image_gen', arguments: order }]]);
  // The extension is left open. The file is waited for on the disk, because the end of the turn
  // does not prove that the picture is there.
  const findPicture = () => readdirSync(inProject('images')).find((name) => /^cover_bg\.\w+$/.test(name));
  const picture = await waitFor(findPicture, 'the picture');

  // Placed before the closing tag, the picture is painted over the rest of the cover. It spans 840
  // to 1280 across and the full 720 down, and its path is relative to svg_output.
  const cover = readShipped('templates/layouts/ledger/01_cover.svg').replace(
    '</svg>',
    `<image href="../images/${picture}" x="840" y="0" width="440" height="720"/></svg>`,
  );
  const colours = { project_path, old: '#D9622B', new: '#00A0A0' };
  // The cover takes the name of the existing first page, so the count stays at ten. It is written
  // before the colour is changed, since the new colour is expected on it as well.
  const results = await agent.play('继续', [
    [USE_SKILL, tool('analyze_images')],
    [files('write', inProject('svg_output/01_第1页.svg'), { content: cover })],
    [agent.command('node -e', colours, 'scripts/docs/spec-propagation.md')],
    [tool('svg_quality_checker')],
    [tool('finalize_svg')],
    [tool('svg_to_pptx')],
    [findExport()],
  ]);
  const { pages, notes } = await readDeck(results.at(-1)?.[0]);
  expect([pages.length, notes.length]).toEqual([10, 10]);
  // The picture has to be embedded: a relative path would lead nowhere inside the presentation.
  expect(pages[0]).toContain('href="data:image/');
  expect(pages.filter((page) => page.includes(colours.new) && !page.includes(colours.old))).toHaveLength(10);
});
