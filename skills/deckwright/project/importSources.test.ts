/*
 * Runs the import command as a user would and compares both its printed summary and the files in
 * the project's sources folder. Shell scripts take the place of the document converters, and a
 * local server that of the web, so the results are known in advance. Each test imports into a deck
 * of its own, and some import the same source twice to see how taken names are handled.
 */
import { once } from 'node:events';
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { delimiter, join } from 'node:path';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { useSkill } from '../testing';

const { run, skillFolder, workFolder, writeFiles } = useSkill();

/** Small stand-ins for the outside converters: the interpreter is a shell, and one script refuses its file. */
beforeAll(() => {
  // It hands its arguments on to /bin/sh, so the .py files written below hold shell commands.
  writeFiles({ 'bin/python3': '#!/bin/sh\nexec /bin/sh "$@"\n' });
  chmodSync(join(workFolder, 'bin/python3'), 0o755);
  const converters = join(skillFolder, 'scripts/source_to_md');
  mkdirSync(converters, { recursive: true });
  // Succeeds only when the arguments come as file, -o, target. The text it writes names the
  // content of the file it was given.
  writeFileSync(join(converters, 'pdf_to_md.py'), '[ "$2" = -o ] && echo "from $(cat "$1")" > "$3" && echo converted');
  // Writes to both streams before it fails, to show that the summary quotes the error stream and
  // not the progress.
  writeFileSync(join(converters, 'doc_to_md.py'), 'echo progress; echo "no text in it" >&2; exit 3');
});

let deck: string;
beforeEach(() => {
  // Each deck adds an entry to the work folder, so the count gives the next test another name. The
  // README makes the folder exist, which the import demands.
  deck = `deck${readdirSync(workFolder).length}`;
  writeFiles({ [`${deck}/README.md`]: '' });
});

const inSources = (name: string) => join(workFolder, deck, 'sources', name);

async function importInto(...args: string[]): Promise<string> {
  // The folder with the substitute comes first, so it is found before an installed python3.
  const path = [join(workFolder, 'bin'), process.env.PATH].join(delimiter);
  const { stdout, stderr, status } = await run('project_manager', ['import-sources', deck, ...args], { PATH: path });
  // The status stays 0 even where single sources were skipped; those show up only in the output.
  expect({ status, stderr }).toEqual({ status: 0, stderr: '' });
  return stdout;
}

test('sources of every kind come in, and each failure is named without stopping the others', async () => {
  writeFiles({
    'in/a.pdf': 'A',
    'in/a.md': '# A',
    'in/b.PDF': 'B',
    'in/c.docx': 'C',
    'in/d.txt': Buffer.from('d6d00d0a', 'hex'), // saved by a Chinese Windows
    'in/e.png': 'E',
  });
  // The PDF stands before the Markdown file of the same stem and must still go unconverted, so the
  // order of the arguments may not matter.
  const files = ['a.pdf', 'a.md', 'b.PDF', 'c.docx', 'gone.txt', 'd.txt', 'e.png'].map((name) => `in/${name}`);
  const stdout = await importInto(...files, 'in');
  const sources = (...names: string[]) => names.map((name) => `  - ${deck}/sources/${name}\n`).join('');
  // The document whose conversion fails is listed twice, as archived and as skipped, since its
  // original was kept.
  expect(stdout).toBe(
    `converted\n[OK] Imported sources into: ${deck}\n` +
      `\nArchived:\n${sources('a.pdf', 'a.md', 'b.PDF', 'c.docx', 'd.txt', 'e.png')}` +
      `\nMarkdown:\n${sources('a.md', 'b.md', 'd.md')}` +
      '\nNotes:\n  - in/a.pdf: skipped PDF auto-conversion (same-stem MD provided)\n' +
      '  - in/e.png: archived only, no automatic conversion\n' +
      '\nSkipped:\n  - in/c.docx: doc conversion failed (no text in it)\n' +
      '  - in/gone.txt: path not found\n  - in: directories not supported\n',
  );
  expect(readFileSync(inSources('b.md'), 'utf8')).toBe('from B\n');
  expect(readFileSync(inSources('d.md'), 'utf8')).toBe('中\r\n');

  // The second copies are archived as b_2.PDF and d_2.txt, and their Markdown follows those stems.
  await importInto('in/b.PDF', 'in/d.txt');
  expect(readFileSync(inSources('b_2.md'), 'utf8')).toBe('from B\n');
  expect(readFileSync(inSources('d_2.md'), 'utf8')).toBe('中\r\n');
});

test('a document keeps its own pictures when its name is taken', async () => {
  // Holds the folder's name plain, percent-encoded, and as the ending of a longer name, which is
  // another folder and must stay as it is.
  const text = '![](报告_files/1.png) [x](./%E6%8A%A5%E5%91%8A_files/1.png) 旧报告_files/';
  writeFiles({ 'in/报告.md': text, 'in/报告_files/1.png': 'one', 'in/报告_files/deep/2.png': 'two' });
  // With both options given, the files have to be copied: the next import still finds them in
  // their old place.
  await importInto('in/报告.md', '--move', '--copy');
  expect(readFileSync(inSources('报告.md'), 'utf8')).toBe(text);
  await importInto('--move', 'in/报告.md');
  expect(readFileSync(inSources('报告_2.md'), 'utf8')).toBe(
    '![](报告_2_files/1.png) [x](./%E6%8A%A5%E5%91%8A_2_files/1.png) 旧报告_files/',
  );
  expect(readFileSync(inSources('报告_2_files/deep/2.png'), 'utf8')).toBe('two');
  expect(existsSync(join(workFolder, 'in/报告.md')) || existsSync(join(workFolder, 'in/报告_files'))).toBe(false);
});

test('a web page comes in with its pictures, twice under two names, and a missing one is named', async () => {
  const picture = Buffer.from('iVBORw0KGgo=', 'base64');
  const server = createServer(({ url }, response) => {
    if (url === '/pic.png') response.writeHead(200, { 'Content-Type': 'image/png' }).end(picture);
    else if (url === '/news/a.html')
      response.end('<article><h1>News</h1><p>It rained.</p><img src="/pic.png"></article>');
    else response.writeHead(404).end();
  });
  // Port 0 lets the system pick a free one, which address() can tell only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  // The scheme in capitals has to be recognized as a web address too.
  const page = `HTTP://${host}/news/a.html`;
  const stdout = await importInto(page, page, `http://${host}/gone`);
  server.close();

  const base = `${host.replace(':', '_')}_news_a.html`;
  const sources = (...names: string[]) => names.map((name) => `  - ${deck}/sources/${name}\n`).join('');
  // The number goes before the last extension only, hence ".url_2.txt" beside "_2.md". The address
  // that failed appears under neither list of files.
  expect(stdout).toContain(
    `\nArchived:\n${sources(`${base}.url.txt`, `${base}.url_2.txt`)}` +
      `\nMarkdown:\n${sources(`${base}.md`, `${base}_2.md`)}\nSkipped:\n  - http://${host}/gone: `,
  );
  // The record keeps the address just as it was typed, capitals included.
  expect(readFileSync(inSources(`${base}.url.txt`), 'utf8')).toMatch(new RegExp(`^URL: ${page}\nImported: 2.+Z\n$`));
  expect(readFileSync(inSources(`${base}_2.md`), 'utf8')).toContain('It rained.');
  expect(readdirSync(inSources(`${base}_2_files`))).toHaveLength(1);
});
