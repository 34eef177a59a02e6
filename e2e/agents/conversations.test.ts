// What people do on the chat page: make an agent, talk to it, watch and stop it, and consent to what it does.
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { startTestCloud, type TestCloud } from '#cloud-standin/testing';
import { startServer } from '#main/testing/httpServer';
import { plainPicture } from '#main/testing/pictures';
import { type Application, endWindow, newUserData, startApplication } from '../application';
import { buttonsOf } from '../controls';
import { noticed } from '../notices';
import { openAddress, signInByForm } from '../signedIn';

/**
 * The folder is made here and not by startApplication, because the paths in it are needed before
 * the start, and the tests put their own files there.
 */
const userData = newUserData();
const programs = join(userData, 'programs');
/**
 * Holds one line for each address that was handed to xdg-open, added up over all tests of the
 * file.
 */
const opened = join(userData, 'opened.txt');
let cloud: TestCloud;
let application: Application;
let page: Page;

beforeAll(async () => {
  mkdirSync(programs, { recursive: true });
  // This script takes the place of the desktop's own xdg-open and notes the address instead of
  // opening it. It needs the executable mode, or the lookup would pass over it.
  writeFileSync(join(programs, 'xdg-open'), `#!/bin/sh\necho "$1" >> "${opened}"\n`, { mode: 0o755 });
  cloud = await startTestCloud({ seed: 'demo' });
  // The folder comes first in PATH, so its xdg-open is found before an installed one.
  const env = { TRELLISK_CLOUD: cloud.url, PATH: `${programs}:${process.env.PATH}` };
  // Answers for the file dialogs, used in this order: the picture, then the document. The test of
  // attachments writes both files and must open the dialogs in the same order.
  application = startApplication({ userData, env, dialogs: [[join(userData, 'photo.png')], [join(userData, 'a.md')]] });
  page = await application.page();
  await signInByForm(page);
});
afterAll(async () => {
  await application.stop();
  await cloud.stop();
  // This deletes the folder above userData with all it holds, so that folder must belong to this
  // run alone.
  rmSync(join(userData, '..'), { recursive: true, force: true });
});
beforeEach(() => cloud.control('DELETE /rules'));

const { button } = buttonsOf(() => page);
/**
 * These are functions and not fixed locators, because page is replaced when a test closes the
 * window and goes on in the next one.
 */
const input = () => page.getByRole('textbox', { name: '编辑消息' });
const lastReply = () => page.getByRole('article', { name: '回复' }).last();
const conversation = (title: string) => page.getByRole('listitem').filter({ has: button(title) });

/** What screen readers are told from now on */
async function listen() {
  // The array stays in the page, where the observer goes on filling it; each call of the returned
  // function reads what it holds by then. Only regions present now are observed, so call this
  // before the action that is to be announced.
  const said = await page.evaluateHandle(() => {
    const texts: (string | null)[] = [];
    const observer = new MutationObserver((changes) => {
      for (const { addedNodes } of changes) for (const { textContent } of addedNodes) texts.push(textContent);
    });
    for (const region of document.querySelectorAll('.sr-only[aria-live]'))
      observer.observe(region, { childList: true });
    return texts;
  });
  return () => said.jsonValue();
}

async function send(text: string) {
  await input().fill(text);
  await input().press('Enter');
}

/**
 * The former row is marked before the click, because a new conversation may bear the same title as
 * the old one. A current row without the mark must be the new one, and an empty list of articles
 * shows that the old messages have left the screen.
 */
async function startConversation() {
  await openAddress(page, '#/chat');
  await button('新建对话').waitFor();
  const current = page.locator('li[aria-current]');
  await current.evaluateAll((rows) => {
    for (const row of rows) row.classList.add('former');
  });
  await button('新建对话').click();
  await current.and(page.locator(':not(.former)')).waitFor();
  await expect.poll(() => page.getByRole('article').count()).toBe(0);
}

async function answer(text: string, reply: string) {
  // The reply is tied to requests that contain the text, so a request about something else does
  // not use it up.
  await cloud.control('POST /replies', [{ content: reply, contains: text }]);
  await send(text);
  // While a turn runs, the stop button is offered in place of this one, so its presence marks the
  // end of the turn.
  await button('发送').waitFor();
  return lastReply();
}

test('from an empty folder to a streamed reply, whose end changes nothing on screen', async () => {
  await openAddress(page, '#/bots');
  await button('新建智能体').click();
  await page.getByLabel('名称', { exact: true }).fill('茶器店主图助手');
  await button('创建').click();
  await button('创建').waitFor({ state: 'detached' });
  // Closing the form removes the focused element. The focus must land on something else and not
  // fall back to the body.
  await expect.poll(() => page.evaluate(() => document.activeElement !== document.body)).toBe(true);
  await button('开始对话').click();
  await button('新建对话').click();
  await page.getByRole('button', { name: '对话：DeepSeek Chat' }).waitFor();

  await cloud.control('POST /replies', [{ content: '**一壶青釉，慢慢冲。**放首图。'.repeat(8) }]);
  // The reply is held after its beginning until the rules are deleted, which gives time to take
  // hold of the half-written article.
  await cloud.stallReply('写一句文案', 3);
  const said = await listen();
  await send('写一句文案');
  await page.getByRole('article', { name: '你' }).getByText('写一句文案').waitFor();
  await lastReply().locator('strong').first().waitFor();
  // A handle keeps this very node, where a locator would find whichever is last. The comparison
  // below fails if the end of the reply draws the article anew, which would lose a selection or
  // make the page jump.
  const drawn = await lastReply().elementHandle();
  await cloud.control('DELETE /rules');
  await button('发送').waitFor();
  await conversation('写一句文案').waitFor(); // it has named itself, and its messages are the stored ones
  expect(await drawn?.evaluate((element) => element === [...document.querySelectorAll('article')].at(-1))).toBe(true);
  await expect.poll(() => lastReply().locator('strong').count()).toBe(8);
  // Screen readers hear the reply once and whole, without the asterisks, although it was drawn in
  // pieces.
  await expect.poll(said).toEqual([`回复：${'一壶青釉，慢慢冲。放首图。'.repeat(8)}`]);

  await conversation('写一句文案').hover();
  await button('重命名').click();
  await page.getByLabel('对话标题').fill('手冲壶');
  await page.getByLabel('对话标题').press('Enter');
  await conversation('手冲壶').waitFor();
  expect(await button('手冲壶').evaluate((title) => title === document.activeElement)).toBe(true);
  // The thinking part must stay out of the plain reply, so the visible text ends in 好 after a
  // space or line break. The second message must also leave the title given by hand alone.
  const next = await answer('再来一句', '<think>想一想</think>好');
  await expect.poll(() => next.innerText()).toMatch(/\s好$/);
  await expect.poll(() => page.locator('.caret').count()).toBe(0);
  await conversation('手冲壶').waitFor();
});

test('conversations reply side by side, and a stop ends one of them at once', async () => {
  await startConversation();
  // The fence is never closed, so the 8000 characters (2000 times 4) are all code. The mark of the
  // interruption must nevertheless stand outside the code block.
  await cloud.control('POST /replies', [{ content: `\`\`\`\n${'慢慢说。'.repeat(2000)}`, contains: '慢的' }]);
  await cloud.stallReply('慢的', 3);
  await send('慢的');
  await lastReply().getByText('慢慢说').waitFor();
  await button('手冲壶').click();
  // This draft is never sent. It has to survive the change of page here, and the test of the large
  // editor expects it again.
  await input().fill('还没写完');
  await conversation('New Chat').getByLabel('正在回复').waitFor();
  await openAddress(page, '#/bots');
  await openAddress(page, '#/chat');
  await expect.poll(() => input().inputValue()).toBe('还没写完');
  expect(await button('发送').isEnabled()).toBe(true); // only the other conversation is busy

  await button('New Chat').click();
  await lastReply().getByText('慢慢说').waitFor();
  await button('中断当前回复').click();
  // Letting the stalled stream go on after the stop shows that nothing more of it is added to the
  // reply.
  await cloud.control('DELETE /rules'); // the rest is free to come
  await button('发送').waitFor();
  await expect.poll(() => lastReply().innerText()).toMatch(/慢慢说[\s\S]*\[已中断\]$/);
  expect((await lastReply().innerText()).length).toBeLessThan(4000); // half of it
  expect(await lastReply().locator('code').innerText()).not.toContain('已中断');
});

test('a command waits for consent on whatever page the user is, and its steps stay on the reply', async () => {
  await startConversation();
  const said = await listen();
  // This is not awaited here, as the observer must be watching before the dialog appears. It
  // records the state of the button when it is first seen: disabled, so that a key or click meant
  // for something else cannot give consent.
  const isReadyAtOnce = page.evaluate(
    () =>
      new Promise<boolean>((resolve) => {
        new MutationObserver((_, observer) => {
          const allow = [...document.querySelectorAll<HTMLButtonElement>('.ui-dialog button.primary')].at(-1);
          if (!allow?.textContent?.includes('允许执行')) return;
          observer.disconnect();
          resolve(!allow.disabled);
        }).observe(document.body, { childList: true, subtree: true });
      }),
  );
  // The text leads to a call of run_command with these arguments. The sleep keeps the command
  // running until it is stopped, and the last character, which reverses the direction of text,
  // must be shown as a visible escape.
  await input().fill('/tool run_command {"command": "echo 你好 > a.txt && sleep 170 #\u202e"}');
  await button('添加附件').click();
  await page.getByRole('menuitem').last().click(); // a modal dialog out of a menu lies higher than others
  await page.getByRole('dialog', { name: '从图库选择' }).waitFor();
  // The open dialog covers the send button, and a normal click would wait for it to become
  // reachable. The event is therefore dispatched directly.
  await page.locator('[aria-label="发送"]').dispatchEvent('click');
  const request = page.getByRole('dialog', { name: '调用工具确认' });
  await request.getByText('echo 你好 > a.txt && sleep 170 #\\u202e').waitFor();
  expect(await isReadyAtOnce).toBe(false);
  await expect.poll(said).toEqual(['调用工具确认：AI 请求调用工具 run_command，是否允许？']);
  // The question came while the gallery dialog was open, so it has to have the highest z-index to
  // be seen.
  const levels = await page
    .locator('.ui-dialog-layer')
    .evaluateAll((all) => all.map((layer) => ({ text: layer.textContent, level: Number(layer.style.zIndex) })));
  expect(levels.sort((a, b) => b.level - a.level)[0]?.text).toContain('调用工具确认');
  // Neither Escape nor a change of page answers the question or removes it; consent is then given
  // from the page of agents.
  await page.keyboard.press('Escape');
  await openAddress(page, '#/bots');
  await request.getByRole('button', { name: '允许执行' }).click();
  await request.waitFor({ state: 'detached' });
  await openAddress(page, '#/chat');
  await lastReply().getByText('> calling: run_command').waitFor();
  // The folder of a conversation bears its id. This relies on the only agent and the newest
  // conversation being listed first.
  const id = await page.evaluate(async () => {
    const [bot] = await api.bot.invoke('list');
    return (await api.chat.invoke('listConversations', bot?.id ?? ''))[0]?.id ?? '';
  });
  // The echo comes before the sleep, so the file appears while the command is still running.
  await expect.poll(() => existsSync(join(userData, 'workspaces', id, 'a.txt'))).toBe(true);

  await button('中断当前回复').click();
  await button('发送').waitFor(); // the command would not end within any wait
  await lastReply().getByRole('button', { name: '1 步工具调用', expanded: false }).waitFor();

  await send('/tool file_ops {"action": "write", "path": "a.txt", "content": "你好\\n世界\\n"}');
  await request.getByText('修改文件').waitFor();
  // The file already holds 你好 from the command above, so the dialog can set the proposed text
  // against it: the line that stays, the new line 世界, and an empty row.
  await expect.poll(() => request.locator('[data-sigil]').allInnerTexts()).toEqual(['你好', '世界', '']);
  await request.getByRole('button', { name: '拒绝' }).click();
  await button('发送').waitFor();
  // After the refusal the file still holds what echo wrote, without 世界.
  expect(readFileSync(join(userData, 'workspaces', id, 'a.txt'), 'utf8')).toBe('你好\n');
});

test('a reply shows code, pictures and ways to what it names', async () => {
  await startConversation();
  await plainPicture(90, 40, 'red').toFile(join(userData, 'made.png'));
  // The strings $& and $$ have a meaning in the replacement text of String.replace. Code inserted
  // that way would come out changed, which the comparison of the whole text would reveal.
  const code = Array.from({ length: 60 }, (_, line) => `const value${line} = "$&"; // $$`).join('\n');
  // Markdown reads a backslash before a dot as an escape, so \.b tests that paths keep theirs. The
  // address is followed by a full-width comma, which must not become part of the link.
  const named = 'C:\\图\\.b\\c.png 和 `D:\\d.txt`，见 https://a.cn/b，完';
  const picture = '![图](local-file://img?rel=made.png) ![盘](D:\\x\\.y\\100%.PNG)';
  const reply = await answer('看看', `${named}\n\n${picture}\n\n\`\`\`JS\n${code}\n\`\`\`\n\n\`\`\`x\nC:\\e\n\`\`\``);
  // The label shows a known language as it was written, and plaintext for the unknown x.
  await expect.poll(() => reply.locator('.code-lang').allInnerTexts()).toEqual(['JS', 'plaintext']);
  // Each of the 60 lines ends in a comment, so index 59 exists once the last line is highlighted
  // as well.
  await reply.locator('.hljs-comment').nth(59).waitFor({ state: 'attached' });
  expect(await reply.locator('code.language-JS').textContent()).toBe(code);
  const links = reply.locator('[data-link]');
  // Three links and no more: the path C:\e in the second code block is left as code.
  await expect
    .poll(() => links.evaluateAll((all) => all.map((link) => (link as HTMLElement).dataset.link)))
    .toEqual(['C:\\图\\.b\\c.png', 'D:\\d.txt', 'https://a.cn/b']);
  // The backslashes of the path have become slashes, and its percent sign is encoded as %25,
  // without which the address could not be decoded to the same name.
  expect(await reply.getByAltText('盘').getAttribute('src')).toMatch(/^\/file\?p=D%3A%2Fx%2F\.y%2F100%25\.PNG&/);
  await links.last().click();
  await expect.poll(() => existsSync(opened) && readFileSync(opened, 'utf8')).toBe('https://a.cn/b\n');
  await reply.getByAltText('图').click();
  await page.getByRole('dialog').locator('img').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });

  // The file keeps its name but is now 60 wide instead of 90. A picture kept from the first reply
  // would still measure 90.
  await plainPicture(60, 40, 'blue').toFile(join(userData, 'made.png'));
  const next = await answer('换一张', '![新图](local-file://img?rel=made.png)');
  await expect.poll(() => next.getByAltText('新图').evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(60);
});

test('what is selected in a growing reply stays selected, and is copied without what the page adds', async () => {
  await startConversation();
  const selected = () => page.evaluate(() => getSelection()?.toString());
  const text = '先看这一句，再看**重点，它很长，所以要等一会儿，等到写完才会变粗**，最后说完。';
  await cloud.control('POST /replies', [{ content: text }]);
  await cloud.stallReply('慢慢写', 2);
  await send('慢慢写');
  const paragraph = lastReply().locator('p');
  // The asterisks show as they are while the bold part is not closed, so the end of the reply has
  // to rebuild this paragraph.
  await expect.poll(() => paragraph.innerText()).toContain('再看**');
  // Selects characters 0 to 5 of the first text node, which is 先看这一句.
  await paragraph.evaluate((element) =>
    getSelection()?.setBaseAndExtent(element.firstChild as Node, 0, element.firstChild as Node, 5),
  );
  await cloud.control('DELETE /rules');
  // The bold element proves that the paragraph has changed under the selection, which is then read
  // again.
  await paragraph.locator('strong').waitFor();
  await button('发送').waitFor();
  expect(await selected()).toBe('先看这一句');

  await answer('代码', '一\n\n```python\nprint(1)\n```\n\n二');
  async function selectAll() {
    await page.locator('.messages').evaluate((element) => getSelection()?.selectAllChildren(element));
    return (await selected())?.split(/\s+/);
  }
  // These are the words of the messages alone. The language label python, the names of the
  // speakers and the captions of buttons must not be among them.
  const whole = ['慢慢写', text.replaceAll('**', ''), '代码', '一', 'print(1)', '二'];
  await expect.poll(selectAll).toEqual(whole);
});

test('a reply made to do harm does none', async () => {
  await startConversation();
  // Takes the address, the side bar and the text colour of the page, leaving out the replies and
  // popups, so that two snapshots differ only if a reply reached beyond itself.
  const outside = () =>
    page.evaluate(() => {
      const copy = document.body.cloneNode(true) as HTMLElement;
      for (const element of copy.querySelectorAll('.reply, .ui-popup')) element.remove();
      return [location.href, copy.querySelector('aside')?.outerHTML, getComputedStyle(document.body).color];
    });
  const before = await outside();
  // The reply tries scripts, page-wide styles, a layer over the window, forged buttons and ids, a
  // form, a frame and links of several schemes.
  const reply = await answer(
    '坏',
    `<script>harm = 1</script><img src=x onerror="harm = 2"><style>body { color: red }</style>
<div style="position:fixed;inset:0;z-index:9" class="ui-dialog-layer" id="app">盖住</div>
<form action="https://a.cn"><button data-action="copy-code" class="link-jump-btn" data-link="/etc">按</button></form>
<a href="javascript:harm=3">一</a> <a href="https://a.cn/page" target="_self">二</a> <a href="file:///etc">三</a>
<svg><a href="https://a.cn/svg"><text y="9">四</text></a></svg> <iframe src="https://a.cn"></iframe>
<label><b>五</b> https://a.cn/label</label> <dialog open popover>六</dialog> <input type="file"> <button popovertarget="app">七</button>`,
  );
  // Playwright does not click an element that another one covers, so these clicks also show that
  // the fixed layer lost its position. The text 五 shares a label with a link, and clicking it must
  // not set off that link.
  for (const name of ['一', '二', '三', '四', '五']) await reply.getByText(name, { exact: true }).click();
  await reply.getByText('二', { exact: true }).click({ button: 'middle' });
  // The first address was opened by the earlier test of links. The page address is listed once
  // although it was clicked twice, so the middle button opens nothing, and the javascript and file
  // links leave no line.
  const followed = ['https://a.cn/b', 'https://a.cn/page', 'https://a.cn/svg'];
  await expect.poll(() => readFileSync(opened, 'utf8').trim().split('\n').sort()).toEqual(followed);
  expect(await outside()).toEqual(before);
  expect(await page.evaluate(() => 'harm' in window)).toBe(false);
  // Two kinds of button may remain: the link to the address ending in label, and those that offer
  // to load media.
  const left =
    'script, style, iframe, form, dialog, button:not([data-link$=label], .load-media), input, [style], [id], [class*=ui-]';
  expect(await reply.locator('.reply').locator(left).count()).toBe(0);
});

test('a reply requests nothing by being shown, and loads a picture of another host when asked to', async () => {
  await startConversation();
  const asked: string[] = [];
  // The server notes each path it is asked for and answers with a picture, so a request made by
  // merely showing the reply cannot go unnoticed.
  const other = await startServer((request, response) => {
    asked.push(request.url ?? '');
    response.end(readFileSync(join(userData, 'made.png')));
  });
  const { url } = other;
  // Despite its name this is a playlist whose one segment lies on the other server. Showing a
  // local video must not fetch it.
  writeFileSync(
    join(userData, 'list.mp4'),
    `#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXTINF:2,\n${url}/a.ts\n#EXT-X-ENDLIST\n`,
  );
  // The addresses stand in many places: attributes, SVG, styles, and a relay that would fetch for
  // the page. In the cursor, \75 is the CSS escape for the letter u, so it reads as url too.
  const reply = await answer(
    '外面的',
    `![猫](${url}/cat) ![](/relay?url=${url}/relayed) ![](/start/quit) ![](local-file://img?p=//share/a.png)

<video preload="auto" src="local-file://img?rel=list.mp4"></video>

<img srcset="${url}/set"><picture><source srcset="${url}/source"><img></picture><video poster="${url}/poster"><source src="${url}/video"></video>
<audio src="${url}/sound"></audio><svg><image href="${url}/svg"/><image xlink:href="${url}/xlink"/><filter><feImage href="${url}/filter"/></filter>
<rect width="9" height="9" mask="url(${url}/mask)" cursor="\\75rl(${url}/cursor),auto"/></svg><p style="background:url(${url}/style)">完</p>`,
  );
  const { host } = new URL(url);
  // The button names the host that would be asked: for the relay its target, for /start/quit the
  // application itself, for //share/a.png the host share. Only these eight are offered; the other
  // addresses get no button.
  await expect
    .poll(() => reply.locator('.load-media').allInnerTexts())
    .toEqual([
      ...[host, host, 'trellisk.localhost', 'share'].map((name) => `加载图片 · ${name}`),
      ...['视频', '音频', '图片', '图片'].map((kind) => `加载${kind} · ${host}`),
    ]);
  await reply.locator('.load-media').first().click();
  // The width of 60 comes from the picture that the test of links wrote last, so that test has to
  // run before this one.
  await expect.poll(() => reply.getByAltText('猫').evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(60);
  const isIdle = (video: HTMLVideoElement) => video.networkState !== video.NETWORK_LOADING;
  // The list is checked once the video has stopped loading, as a request for the segment might
  // otherwise come after the check.
  await expect.poll(() => reply.locator('video').evaluate(isIdle)).toBe(true);
  expect(asked).toEqual(['/cat']);
  other.stop();
});

test('the text of the large editor stays with its conversation', async () => {
  await startConversation();
  await button('展开').click();
  await page.getByRole('dialog').getByRole('textbox').fill('写给新对话的');
  await button('手冲壶').click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  // The draft left by the test of parallel replies is back, so the text of the editor did not
  // spill into this conversation.
  await expect.poll(() => input().inputValue()).toBe('还没写完');
  // Several conversations may be called New Chat; the first in the list is the newest, which this
  // test started.
  await button('New Chat').first().click();
  await expect.poll(() => input().inputValue()).toBe('写给新对话的');
});

test('pictures and documents travel with a message, small and as text', async () => {
  await startConversation();
  // The picture is black but fully transparent, and orientation 6 turns it by a quarter, so it is
  // to be seen as 1001 by 1500.
  const photo = sharp({
    create: { width: 1500, height: 1001, channels: 4, background: { r: 0, g: 0, b: 0, alpha: 0 } },
  });
  await photo.withMetadata({ orientation: 6 }).png().toFile(join(userData, 'photo.png'));
  writeFileSync(join(userData, 'a.md'), '# 参数');
  for (const kind of ['图片', '文档']) {
    await button('添加附件').click();
    await page.getByRole('menuitem', { name: kind }).click();
    await page
      .getByRole('listitem')
      .filter({ hasText: kind === '图片' ? 'photo.png' : 'a.md' })
      .waitFor();
  }
  // Two files are attached already, so five more exceed the limit of 5. None of them is a real
  // PDF, which makes broken.pdf fail to parse.
  await page.evaluate(() => {
    const dataTransfer = new DataTransfer();
    const names = ['broken.pdf', 'left.zip', 'b.txt', 'c.txt', 'd.txt'];
    const inGbk = new Uint8Array([0xce, 0xc4, 0xd7, 0xd6]); // 文字
    for (const name of names) dataTransfer.items.add(new File([inGbk], name));
    const drop = new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true });
    document.querySelector('[aria-label="编辑消息"]')?.dispatchEvent(drop);
  });
  await noticed(page, '文档解析失败');
  await noticed(page, '最多添加 5 个附件');
  await cloud.control('POST /replies', [{ content: '收到' }]);
  await button('发送').click();
  await lastReply().getByText('收到').waitFor();

  // Looks for the last request that offers tools, which passes over one without them, such as a
  // request for a title.
  const { requests } = await cloud.control('GET /requests?path=/api/gateway/chat/completions');
  const asked = requests
    .findLast(({ body }: { body: { tools?: object[] } }) => body.tools)
    .body.messages.at(-1).content;
  const parts: { type: string; text?: string; image_url?: { url: string } }[] = asked;
  // The failure of the PDF is told to the model in place of its text, and the bytes of the text
  // file must have been recognised as GBK to give 文字.
  expect(parts.map(({ text = '' }) => text).join()).toMatch(/# 参数[\s\S]*文档解析失败[\s\S]*文字/);
  const data = parts.find(({ image_url }) => image_url)?.image_url?.url.split(',')[1] ?? '';
  const picture = sharp(Buffer.from(data, 'base64'));
  // The longer side is reduced from 1500 to 1024, and 1001 * 1024 / 1500 gives 683. The turn has
  // been applied to the pixels, so the picture is upright.
  expect(await picture.metadata()).toMatchObject({ format: 'jpeg', width: 683, height: 1024 });
  // JPEG has no transparency. A minimum of 255 in each channel means that the picture was laid on
  // white; otherwise its hidden black would show.
  expect((await picture.stats()).channels.map(({ min }) => min)).toEqual([255, 255, 255]);
});

test('a message that fails stays on screen with its reason', async () => {
  await startConversation();
  await cloud.control('POST /rules', {
    match: { path: '/api/gateway/*' },
    then: { status: 400, body: { error: 'Insufficient token balance' } },
  });
  await send('你好');
  await lastReply().getByText('[Error] Token 余额不足，请联系管理员充值').waitFor();
  await page.getByRole('article', { name: '你' }).getByText('你好').waitFor();
  await button('发送').waitFor();
});

test('a turn outlives its window: the next one asks for consent, and shows its steps, its reply and its end', async () => {
  await startConversation();
  const request = page.getByRole('dialog', { name: '调用工具确认' });
  await send('/tool run_command {"command": "echo 好"}');
  await request.waitFor();
  // The window is closed while the question is open, so the turn is left waiting without a page.
  await endWindow(page, () => page.evaluate(() => api.window.close()));
  // Starting again with the same data ends by itself and leaves the running application with a new
  // window, which the next line takes over as page.
  await startApplication({ userData }).ended;
  page = await application.page();

  await openAddress(page, '#/chat');
  await button('选择智能体').click();
  await page.getByRole('menuitem', { name: '茶器店主图助手' }).click();
  await conversation('New Chat').first().getByLabel('正在回复').waitFor({ state: 'attached' }); // the pointer may hide it
  await conversation('New Chat').first().click();
  await lastReply().getByText('> calling: run_command').waitFor();
  await button('中断当前回复').waitFor();
  // The result of the command contains stdout, so this reply waits for the request that follows
  // the consent.
  await cloud.control('POST /replies', [{ content: '说了一声好。', contains: 'stdout' }]);
  await page.getByRole('dialog', { name: '调用工具确认' }).getByRole('button', { name: '允许执行' }).click();
  await button('发送').waitFor();
  await expect.poll(() => lastReply().innerText()).toContain('说了一声好。');
  // The steps and the answer form one article; with the message of the user that makes two.
  expect(await page.getByRole('article').count()).toBe(2);
});

test('a message that the balance cannot pay for is held back, with the amounts', async () => {
  // Both sources of tokens are emptied and not filled again, so a test that needs a paid reply
  // cannot follow this one.
  await cloud.control('PATCH /account', { wallet: { token: 0 }, plan: { token: 0 } });
  // The wait is set up before the reload, which triggers the request. Without the prices the page
  // could not estimate what the message needs.
  const prices = page.waitForResponse((response) => response.url().includes('billing-rules'));
  await page.reload();
  await prices;
  await page.getByRole('button', { name: '选择智能体' }).click();
  await page.getByRole('menuitem', { name: '茶器店主图助手' }).click();
  await startConversation();
  await send('写一句文案');
  await page.getByRole('dialog', { name: '余额不足' }).getByText('预计需要').waitFor();
  await button('稍后再说').click();
  // The message was not sent, so its text must still be there to be sent later.
  expect(await input().inputValue()).toBe('写一句文案');
});
