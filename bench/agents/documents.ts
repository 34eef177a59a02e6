/*
 * Builds a workbook of 20,000 rows with 20 cells each and records the longest delay of this
 * thread's event loop while it's parsed.
 */
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { utils, write } from '@e965/xlsx';
import { parseDocumentFromBuffer } from '#main/knowledge/reading/readingThread';

export const measurements = [
  {
    name: 'the longest pause of the back end while a workbook of 400,000 cells is read',
    async run() {
      const rows = Array.from({ length: 20_000 }, (_, row) =>
        Array.from({ length: 20 }, (_, column) => `${row}/${column}`),
      );
      const workbook = { SheetNames: ['A'], Sheets: { A: utils.aoa_to_sheet(rows) } };
      const bytes = write(workbook, { type: 'buffer', bookType: 'xlsx' });
      // The monitor starts after the workbook is built, since building it blocks this very thread.
      // A failed parse throws below instead of passing for a short pause.
      const delay = monitorEventLoopDelay({ resolution: 1 });
      delay.enable();
      const { ok, error } = await parseDocumentFromBuffer(bytes, 'xlsx');
      delay.disable();
      if (!ok) throw new Error(error);
      return { value: delay.max / 1e6, reference: 0, unit: 'ms', aim: 'at most 50 ms' };
    },
  },
];
