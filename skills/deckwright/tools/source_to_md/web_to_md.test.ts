/*
 * Tests the conversion of web pages to Markdown, and the two fetch functions below it, against a
 * local HTTP server. The `answers` table maps exact request paths, query included, to replies,
 * among them redirects, broken transfers and one that never ends. `site` is set once the server
 * listens, so test bodies can use it but tables for `test.each`, which are built earlier, cannot.
 * The command is judged by its output, its status and the files in the work folder.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { useSkill } from '../../testing';
import { downloadImage, fetchUrl } from '../../web/fetch';

const { run, workFolder, writeFiles } = useSkill();
const read = (path: string) => readFileSync(join(workFolder, path), 'utf8');

const text = '这是一篇很长的文章。'.repeat(40);
/**
 * The pictures cover a lazy one with its address in `data-src`, two that share the name 640, a
 * redirect, a broken transfer and an inline one.
 */
const article = `<!doctype html><html><head><title>
  新政策发布 - 某市人民政府门户网站</title>
<meta name="Description" content="The city's news"><meta property="og:title" content="x"></head>
<body><nav>菜单</nav><div class="head">首页<br></div>
<div class="TRS_Editor"><p>发布时间：2024年3月5日 来源：&nbsp;新华社 <p>${text}</p>
<p><img src="/wait.gif" data-src="/pictures/a%20b.PNG?x=1&amp;y=2" alt="图"></p>
<img src="/pictures/640"><img src="other/640/"><img src="/moved.png"><img src="/cut.jpg"><img src="data:image/gif;base64,AA">
<script>var menu = '<p>';</script></div><div id="footer">版权</div></body></html>`;

/** Text in the encoding of old Chinese pages, for which there is only a decoder. */
function encodeGbk(source: string): Buffer {
  // Built backwards, by decoding each pair of a lead byte from 0x81 to 0xfe and a second byte from
  // 0x40 to 0xfe. Pairs that stand for no character do no harm, as the test texts don't look up
  // what they decode to.
  const codes = new Map<string, number[]>();
  for (let high = 0x81; high < 0xff; high += 1) {
    for (let low = 0x40; low < 0xff; low += 1)
      codes.set(new TextDecoder('gbk').decode(Buffer.of(high, low)), [high, low]);
  }
  // Characters without a pair, such as the ASCII of the tags, become the single byte of their own
  // code.
  return Buffer.from(Array.from(source).flatMap((character) => codes.get(character) ?? character.charCodeAt(0)));
}

const answers: Record<string, RequestListener> = {
  '/article': (_, answer) => answer.end(article),
  '/gb': (_, answer) => answer.end(encodeGbk(`<meta charset="gb2312"><title>旧网页</title><body>${text}`)),
  '/big5': (_, answer) => {
    // The header and the meta tag disagree on purpose: the title comes out as 中文 only if the
    // header wins.
    answer.setHeader('Content-Type', 'text/html; charset=Big5');
    // `latin1` turns each escape into the one byte of that value.
    answer.end(Buffer.from('<meta charset="gbk"><title>\xa4\xa4\xa4\xe5</title>', 'latin1'));
  },
  '/unknown': (_, answer) => {
    // No decoder has this name, yet the page is expected to be converted, with its UTF-8 title
    // intact.
    answer.setHeader('Content-Type', 'text/html; charset=none');
    answer.end('<title>没有</title>');
  },
  '/pictures/a%20b.PNG?x=1&y=2': (_, answer) => answer.end('picture'),
  '/pictures/640': (_, answer) => answer.end('first'),
  '/other/640/': (_, answer) => answer.end('second'),
  '/moved.png': (_, answer) => answer.writeHead(302, { Location: '/pictures/640' }).end(),
  '/cut.jpg': (_, answer) => {
    // Announces 100 bytes, sends four and drops the connection, which the client reports as
    // aborted.
    answer.setHeader('Content-Length', 100);
    answer.write('half', () => answer.destroy());
  },
  '/silent': (_, answer) => {
    // Never ended, so the client is left waiting until its own timeout.
    answer.write('half');
  },
};

const server = createServer((request, answer) => {
  const url = request.url ?? '';
  const hops = Number(/^\/hops\/(\d+)/.exec(url)?.[1] ?? 0);
  // The targets are relative: from /hops/2 the target `1` leads to /hops/1, and from there
  // `../article` leads to /article. A start at /hops/20 therefore takes exactly 20 redirects.
  if (hops) answer.writeHead(301, { Location: hops > 1 ? `${hops - 1}` : '../article' }).end('moved');
  else if (answers[url]) answers[url](request, answer);
  else answer.writeHead(404).end();
});
let site: string;
beforeAll(async () => {
  // Port 0 lets the system pick a free one, which is known only after listening has begun.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
// Closing the server alone would wait for connections still open, such as those to /silent.
afterAll(() => server.close().closeAllConnections());

test('turns an article into Markdown with its pictures', async () => {
  const { status, stdout, stderr } = await run('source_to_md/web_to_md', [
    `${site}/article`,
    '-o',
    'deck/sources/news.md',
  ]);
  expect({ status, stderr }).toEqual({ status: 0, stderr: '' });
  // The six images include the inline one, which is kept in the text as it is and saved to no
  // file.
  expect(stdout).toContain('   [OK] Title: 新政策发布\n   [OK] Date: 2024-3-5\n   [Processing] Found 6 images...\n');
  // Unlike a page, a picture isn't followed through a redirect. Pictures that fail keep their
  // original address in the Markdown.
  expect(stdout).toContain('   [WARN] Image fail /moved.png: Status 302\n   [WARN] Image fail /cut.jpg: aborted\n');
  expect(stdout.endsWith(`\n${'='.repeat(50)}\n[Done] Success: 1/1, Failed: 0\n`)).toBe(true);
  // The time of the crawl differs on each run and is replaced before the comparison.
  expect(read('deck/sources/news.md').replace(/Crawled: \d{4}-\d\d-\d\dT[\d:.]+Z/, 'Crawled: now')).toBe(`<!-- 
  Source: ${site}/article
  Crawled: now
  Published: 2024-3-5
  Author: 新华社
-->

# 新政策发布

> The city's news

发布时间：2024年3月5日 来源：\u00a0新华社

${text}

![图](news_files/a20b.PNG)

![](news_files/640.jpg)![](news_files/640_1.jpg)![](/moved.png)![](/cut.jpg)![](data:image/gif;base64,AA)`);
  // The percent sign is dropped from a%20b.PNG, names without an extension get .jpg, and the
  // second 640 gets a suffix. The failed pictures leave no file.
  expect(readdirSync(join(workFolder, 'deck/sources/news_files'))).toEqual(['640.jpg', '640_1.jpg', 'a20b.PNG']);
  expect(read('deck/sources/news_files/640_1.jpg')).toBe('second');
});

test('reads a list of pages, decodes each by its charset and names those that failed', async () => {
  // A comment, an empty line, and spaces and a carriage return around an address must not disturb
  // the list, which leaves three entries.
  writeFiles({ 'list.txt': `# pages\n\n ${site}/gb \r\nnone\n${site}/missing\n` });
  const args = [`${site}/big5`, '-o', 'ignored.md', '-f', 'list.txt', '-d', 'out', `${site}/unknown`, 'HTTP://x'];
  const { status, stdout, stderr } = await run('source_to_md/web_to_md', args);
  expect(status).toBe(1);
  expect(stderr).toBe('   [ERROR] Invalid URL\n   [ERROR] HTTP 404\n');
  expect(stdout).toMatch(
    /\[Done\] Success: 3\/5, Failed: 2\n\n\[Failed URLs\]:\n {3}- none: Invalid URL\n {3}- http.*\/missing: HTTP 404\n$/,
  );
  expect(readdirSync(join(workFolder, 'out')).sort()).toEqual(['中文.md', '旧网页.md', '没有.md'].sort());
  expect(read('out/旧网页.md')).toContain(text);
});

test('follows twenty redirects, each from where the last one led', async () => {
  expect(await fetchUrl(`${site}/hops/20`)).toBe(article);
  await expect(fetchUrl(`${site}/hops/21`)).rejects.toThrow('redirects');
});

test('gives up on a connection that stays silent, and leaves no part of a picture', async () => {
  // The file is there for the sake of its folder, into which the picture is to be saved.
  writeFiles({ 'idle/notes.txt': '' });
  const path = join(workFolder, 'idle/picture.png');
  await expect(fetchUrl(`${site}/silent`, 200)).rejects.toThrow('Request timeout');
  // Half of the body has arrived by the time the 200 ms run out, so the missing file shows that
  // the partial download was removed.
  await expect(downloadImage(`${site}/silent`, path, 200)).rejects.toThrow(/^Timeout$/);
  expect(existsSync(path)).toBe(false);
});

describe('the command line', () => {
  // The help needs no working address: `-h` takes precedence over the address and over an `-f`
  // that lacks its file. The capitals in HTTPS again keep that word from counting as an address.
  test.each([
    { args: [], status: 0, line: /Web to Markdown - Enhanced Web Page Crawler & Converter/ },
    { args: ['http://127.0.0.1:1/', '-h', '-f'], status: 0, line: /^ {2}Usage:$/m },
    { args: ['http://127.0.0.1:1/', '-f'], status: 1, line: /^Error: -f requires a file path\n$/ },
    { args: ['-f', 'none.txt'], status: 1, line: /^ENOENT[^\n]*\n$/ },
    { args: ['HTTPS://example.com', '-x'], status: 1, line: /^Error: No valid URLs provided\n$/ },
  ])('$args', async ({ args, status, line }) => {
    const outcome = await run('source_to_md/web_to_md', args);
    expect(outcome.status).toBe(status);
    // Success writes to stdout alone and failure to stderr alone, so the other stream must be
    // empty.
    expect(status ? outcome.stderr : outcome.stdout).toMatch(line);
    expect(status ? outcome.stdout : outcome.stderr).toBe('');
  });
});
