// Draws the chart and layout templates, and writes the indexes by which an agent chooses among them.
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { comparison } from './charts/comparison.mjs';
import { distribution } from './charts/distribution.mjs';
import { keyFigures } from './charts/keyFigures.mjs';
import { processes } from './charts/process.mjs';
import { share } from './charts/share.mjs';
import { structure } from './charts/structure.mjs';
import { trend } from './charts/trend.mjs';
import { drawLayout, LAYOUTS } from './layouts.mjs';
import { writeChart } from './pieces.mjs';

const CATEGORIES = { comparison, trend, share, distribution, process: processes, structure, key_figures: keyFigures };
/**
 * Merges the categories into one record by chart key. Keys must be unique across categories,
 * because a later chart would replace an earlier one of the same name.
 */
const CHARTS = Object.assign({}, ...Object.values(CATEGORIES));

/**
 * Questions a reader may have, with the chart keys that answer them. The list goes into the index
 * as it stands, so a renamed chart must be renamed here too.
 */
const QUICK_LOOKUP = {
  'who leads': ['bar_chart', 'column_chart'],
  'how it developed': ['line_chart', 'combo_chart'],
  'why it changed': ['waterfall_chart', 'fishbone_diagram'],
  'what it is made of': ['donut_chart', 'stacked_bar_chart'],
  'are we on target': ['kpi_cards', 'bullet_chart'],
  'what to choose': ['comparison_table', 'matrix_2x2'],
  'what happens when': ['timeline', 'gantt_chart'],
  'how it works': ['chevron_process', 'layered_architecture'],
};

/**
 * `change` receives the value alone, so `Object.keys` can be passed directly to turn a category
 * into its list of chart keys.
 */
const mapValues = (record, change) =>
  Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value)]));

export function buildTemplates(skillFolder) {
  // Strings are written as they are, anything else as JSON. The parent folder is made first
  // because names contain subfolders; `recursive` also lets an existing folder pass. A file of the
  // same name is overwritten.
  function write(name, content) {
    const path = join(skillFolder, 'templates', name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, typeof content === 'string' ? content : `${JSON.stringify(content, null, 1)}\n`);
  }

  for (const [key, chart] of Object.entries(CHARTS)) write(`charts/${key}.svg`, writeChart(chart));
  write('charts/charts_index.json', {
    meta: { total: Object.keys(CHARTS).length, viewBox: '0 0 1280 720', file: 'templates/charts/<key>.svg' },
    categories: mapValues(CATEGORIES, Object.keys),
    quickLookup: QUICK_LOOKUP,
    charts: mapValues(CHARTS, ({ label, summary }) => ({ label, summary })),
  });

  // `drawLayout` supplies file names with their contents, so a page added there is written without
  // a change here.
  for (const [key, layout] of Object.entries(LAYOUTS)) {
    for (const [name, content] of Object.entries(drawLayout(layout))) write(`layouts/${key}/${name}`, content);
  }
  write(
    'layouts/layouts_index.json',
    mapValues(LAYOUTS, ({ label, summary, keywords }) => ({ label, summary, keywords })),
  );
}
