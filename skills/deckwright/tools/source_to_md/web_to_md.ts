/*
 * Downloads web pages and saves them as Markdown files, with a folder for a page's images beside
 * its file. The arguments are turned into a list of addresses plus an output file or folder, and
 * the addresses are then converted one after another. A page goes from fetched text to a parsed
 * page, then to metadata, images and Markdown, and the file is written last. A failing page is
 * noted and the run goes on, so one bad address doesn't stop the others but still makes the exit
 * status 1.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, extname, join } from 'node:path';
import { messageOf, runMain, startCommand } from '../../shared/tool';
import { fetchUrl } from '../../web/fetch';
import { processImages, sanitizeFilename } from '../../web/images';
import { extractMetadata, type PageMetadata, parseHTML } from '../../web/metadata';
import { htmlToMarkdown } from '../../web/toMarkdown';

interface CommandLine {
  addresses: string[];
  output?: string;
  /** Nothing when the option for it stood last on the line. */
  folder?: string;
}

function printHelp(): void {
  const rule = '='.repeat(60);
  const command = startCommand();
  console.log(`
${rule}
  Web to Markdown - Enhanced Web Page Crawler & Converter
${rule}

  Usage:
    ${command} https://example.com/article
    ${command} https://example.com/one https://example.com/two
    ${command} -f addresses.txt
    ${command} https://example.com/article -o article.md

  Options:
    -f, --file <path>     read addresses from a file, one per line
    -o, --output <path>   output file name, for a single address only
    -d, --dir <folder>    output folder, default "./projects"
    -h, --help            show this help

${rule}`);
}

function readAddressFile(path: string | undefined): string[] {
  if (path === undefined) throw new Error('Error: -f requires a file path');
  const lines = readFileSync(path, 'utf8').split('\n');
  // Trimming also removes the "\r" of Windows line ends. Blank lines and lines that start with "#"
  // are dropped.
  return lines.map((line) => line.trim()).filter((line) => line && !line.startsWith('#'));
}

/** Reads the arguments; nothing when they ask for help. */
function readCommandLine(args: string[]): CommandLine | undefined {
  const found: CommandLine = { addresses: [], folder: './projects' };
  for (let index = 0; index < args.length; index += 1) {
    const word = args[index] as string;
    if (/^https?:\/\//.test(word)) found.addresses.push(word);
    else if (word === '-h' || word === '--help') return undefined;
    else if (word === '-f' || word === '--file') found.addresses.push(...readAddressFile(args[++index]));
    else if (word === '-o' || word === '--output') found.output = args[++index];
    else if (word === '-d' || word === '--dir') found.folder = args[++index];
  }
  // An empty argument list shows the help. Options without an address still give a result, which
  // main refuses.
  return args.length ? found : undefined;
}

function defaultPath(folder: string | undefined, title: string): string {
  // Reached when no output file applies, so a missing folder counts as a failure of that page and
  // does no harm when -o names the file.
  if (folder === undefined) throw new Error('-d requires a folder');
  return join(folder, `${sanitizeFilename(title) || 'untitled'}.md`);
}

function composeFile(address: string, { title, date, description, author }: PageMetadata, markdown: string): string {
  // Fields that are empty spread to nothing, so a page without a title, date or author leaves no
  // empty line or label for it.
  return [
    '<!-- ',
    `  Source: ${address}`,
    `  Crawled: ${new Date().toISOString()}`,
    ...(date ? [`  Published: ${date}`] : []),
    ...(author ? [`  Author: ${author}`] : []),
    '-->',
    '',
    ...(title ? [`# ${title}`, ''] : []),
    ...(description ? [`> ${description}`, ''] : []),
    markdown,
  ].join('\n');
}

async function convertPage(address: string, output: string | undefined, folder: string | undefined): Promise<void> {
  console.log(`\n[Fetching] ${address}`);
  const text = await fetchUrl(address);
  console.log(`   [OK] Fetched (${(text.length / 1024).toFixed(1)} KB)`);
  const page = parseHTML(text);
  const metadata = extractMetadata(page, address);
  console.log(`   [OK] Title: ${metadata.title || '(not found)'}`);
  if (metadata.date) console.log(`   [OK] Date: ${metadata.date}`);

  // The path can't be known before the page is fetched, because the default name comes from the
  // title.
  const path = output ?? defaultPath(folder, metadata.title);
  mkdirSync(dirname(path), { recursive: true });
  // The map stays empty when the images fail, and the text is still converted and saved without
  // them.
  let images = new Map<string, string>();
  try {
    // The folder takes the name of the file without its extension: projects/report.md gets
    // projects/report_files.
    images = await processImages(page.content, address, join(dirname(path), `${basename(path, extname(path))}_files`));
  } catch (error) {
    console.error(`   [WARN] Image processing failed, continuing: ${messageOf(error)}`);
  }
  const markdown = htmlToMarkdown(page.content, images);
  console.log(`   [OK] Content: ${markdown.length} chars`);
  writeFileSync(path, composeFile(address, metadata, markdown));
  console.log(`   [OK] Saved: ${path}`);
}

async function main(args: string[]): Promise<number> {
  const commandLine = readCommandLine(args);
  if (!commandLine) {
    printHelp();
    return 0;
  }
  const { addresses, output, folder } = commandLine;
  if (!addresses.length) throw new Error('Error: No valid URLs provided');
  console.log(`\n[Start] Processing ${addresses.length} URL(s)...`);

  const failures: string[] = [];
  for (const address of addresses) {
    try {
      // One output name can't serve several pages, so with two or more addresses -o has no effect
      // and the names come from the titles.
      await convertPage(address, addresses.length === 1 ? output : undefined, folder);
    } catch (error) {
      console.error(`   [ERROR] ${messageOf(error)}`);
      failures.push(`   - ${address}: ${messageOf(error)}`);
    }
  }
  console.log(`\n${'='.repeat(50)}`);
  console.log(`[Done] Success: ${addresses.length - failures.length}/${addresses.length}, Failed: ${failures.length}`);
  if (failures.length) console.log(`\n[Failed URLs]:\n${failures.join('\n')}`);
  return failures.length ? 1 : 0;
}

runMain(main);
