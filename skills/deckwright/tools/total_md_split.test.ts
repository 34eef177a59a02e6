/*
 * Runs the notes splitting tool on small decks and checks its exit status, its printed text and
 * the files it leaves behind. Each test builds a deck of its own name in the work folder, so the
 * cases do not touch each other's files. A good document must come out as one file for each page,
 * a bad one must leave the notes folder as it was, and a single failed write must not stop the
 * rest.
 */
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { useSkill } from '../testing';

const { run, workFolder, writeFiles } = useSkill();

/**
 * Makes svg_output even when there are no pages. Without it the tool would print its line on the
 * missing directory first, and the case without pages expects another first line. Returns the
 * notes folder, where the tool writes by default.
 */
function createDeck(name: string, pages: string[], total: string): string {
  mkdirSync(join(workFolder, name, 'svg_output'), { recursive: true });
  writeFiles(Object.fromEntries(pages.map((page) => [`${name}/svg_output/${page}.svg`, '<svg/>'])));
  writeFiles({ [`${name}/notes/total.md`]: total });
  return join(workFolder, name, 'notes');
}

test('writes one file for each page and keeps the whole document', async () => {
  // The byte order mark, the numbered Chinese heading and the rule between the sections must not
  // reach the split notes.
  const total = '\uFEFF# Cover\nWelcome\n\n---\n\n# 第2页 议程\n- **First**\n';
  const notes = createDeck('deck', ['01_cover', '02_议程'], total);
  const { status, stdout } = await run('total_md_split', ['-x', 'deck']);
  expect(status).toBe(1); // an unknown option is taken for the project
  expect(stdout).toBe('Error: Path does not exist: -x\n');

  const done = await run('total_md_split', ['deck']);
  expect(done.stdout).toContain('  Generated: 02_议程.md\n\n[Done] Successfully generated 2/2 file(s)\n');
  expect(done.status).toBe(0);
  expect(readFileSync(join(notes, '01_cover.md'), 'utf8')).toBe('Welcome');
  expect(readFileSync(join(notes, '02_议程.md'), 'utf8')).toBe('- **First**');
  // Still begins with the byte order mark, as the tool strips that only from the text in memory.
  expect(readFileSync(join(notes, 'total.md'), 'utf8')).toBe(total);
  // This second run meets the files of the first and replaces them without complaint.
  expect(await run('total_md_split', ['deck', '-q'])).toEqual({ status: 0, stdout: '', stderr: '' });
});

test.each([
  {
    why: 'a page that got nothing',
    deck: 'missing',
    pages: ['01_cover', '02_agenda'],
    total: '# 01_cover\nA\n# 1. Agenda\nB',
    lines: 'Error: SVG files and notes do not match\n  Missing notes: 02_agenda\n',
  },
  {
    why: 'a page whose notes would replace the document',
    deck: 'namesake',
    pages: ['01_cover', 'Total'],
    total: '# 01_cover\nA\n# Total\nB',
    lines: 'Error: The notes of Total.svg would replace total.md',
  },
  { why: 'no pages', deck: 'empty', pages: [], total: '# A', lines: 'Error: No SVG files found\n' },
  {
    why: 'no heading for a page',
    deck: 'silent',
    pages: ['01_a'],
    total: 'A',
    lines: 'Error: No notes content found\n',
  },
])('names $why and writes nothing', async ({ deck, pages, total, lines }) => {
  const notes = createDeck(deck, pages, total);
  const { status, stdout } = await run('total_md_split', [deck, '-q']);
  // Compares only the beginning, since some cases print more after it, such as the request to
  // regenerate the notes.
  expect(stdout.startsWith(lines)).toBe(true);
  expect(status).toBe(1);
  expect(readdirSync(notes)).toEqual(['total.md']);
  expect(readFileSync(join(notes, 'total.md'), 'utf8')).toBe(total);
});

test('a file that cannot be written fails the run, but not the other pages', async () => {
  const notes = createDeck('locked', ['01_a', '02_b'], '# 01_a\nA\n# 02_b\nB');
  // A folder in the place of the file makes the write fail without any change of permissions.
  mkdirSync(join(notes, '01_a.md'));
  const { status, stdout } = await run('total_md_split', ['locked', '--quiet']);
  // The quiet flag hides the error of the single file and the count, but not the closing failure.
  expect({ status, stdout }).toEqual({ status: 1, stdout: '\n[Failed] Notes splitting failed\n' });
  expect(readFileSync(join(notes, '02_b.md'), 'utf8')).toBe('B');
});
