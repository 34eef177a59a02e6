// The chat page: streaming into and opening a long conversation, and the way from the stop button to the send button.
import { randomUUID } from 'node:crypto';
import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import type { Page } from 'playwright-core';
import { startTestCloud, type TestCloud } from '#cloud-standin/testing';
import { newUserData, startApplication } from '#e2e/application';
import { signInByForm } from '#e2e/signedIn';
import { longestTaskOf, median } from '../tools';

const ROUNDS = 5;
const LONG = 300;
const SHORT = 10;

const repeat = (count: number, line: (index: number) => string) => Array.from({ length: count }, (_, i) => line(i));

const code = (lines: number) =>
  `\`\`\`ts\n${repeat(lines, (i) => `export const value${i} = compute(${i}, "text"); // 注释`).join('\n')}\n\`\`\``;
/**
 * `open` recognises a finished conversation by the closing word of this text, so the two have to
 * change together.
 */
const reply = `## 回答\n\n${'一段**普通长度**的说明。'.repeat(60)}\n\n- 一\n- 二\n\n${code(25)}\n\n结束。`;
/** 100,000 characters: long paragraphs, many short ones, a long list, and 1,000 lines of code */
const longReply = [
  ...repeat(40, (i) => `### ${i}\n\n${'很长的回答，**重点**在这里。'.repeat(40)}`),
  ...repeat(800, (i) => `第 ${i} 句：**重点**在这里。`),
  repeat(400, (i) => `- 第 ${i} 项：**重点**在这里。`).join('\n'),
  code(1000),
  '完。',
].join('\n\n');

interface Chat {
  page: Page;
  cloud: TestCloud;
}

/** A signed-in window with a long and a short conversation of the same messages. */
async function withChat<T>(run: (chat: Chat) => Promise<T>): Promise<T> {
  const userData = newUserData();
  const cloud = await startTestCloud({ seed: 'demo' });
  const application = startApplication({ userData, env: { TRELLISK_CLOUD: cloud.url } });
  try {
    const page = await application.page();
    await signInByForm(page);
    const botId = await page.evaluate(async () => (await api.bot.invoke('create', { name: '助手' })).id);
    // The application creates the conversations itself, so their rows are its own. Only the
    // messages are written past it, straight into its database file, as hundreds of real turns
    // would take far too long.
    const ids = await page.evaluate(async (bot) => {
      const model = { provider_id: 'cloud:default', model_id: 'gpt-4o-mini' };
      const create = async (title: string) => (await api.chat.invoke('createConversation', bot, title, model)).id;
      return [await create('long'), await create('short')];
    }, botId);
    const file = readdirSync(userData).find((name) => name.endsWith('.db')) as string;
    const database = new Database(join(userData, file));
    for (const [index, id] of ids.entries()) fill(database, id, index === 0 ? LONG : SHORT);
    database.close();
    // The page goes to the chat only now, after the messages are stored and the second connection
    // is closed.
    await page.evaluate((hash) => {
      location.hash = hash;
    }, `#/chat?botId=${botId}`);
    await page.getByRole('button', { name: 'long', exact: true }).waitFor();
    return await run({ page, cloud });
  } finally {
    await application.stop();
    await cloud.stop();
    // The parent folder is removed as well, so it must hold nothing but the data of this run. Both
    // programs are stopped first, as they may still be using it.
    rmSync(join(userData, '..'), { recursive: true, force: true });
  }
}

function fill(database: Database.Database, conversationId: string, count: number) {
  const add = database.prepare(
    'INSERT INTO messages (id, conversation_id, role, content, created_at) VALUES (?, ?, ?, ?, ?)',
  );
  // The messages lie one second apart and end one second before now. With 10 messages, the first
  // is 10 seconds old and the last 1 second.
  const start = Date.now() - count * 1000;
  database.transaction(() => {
    for (let index = 0; index < count; index++) {
      // Odd indexes are replies. `LONG` and `SHORT` must stay even, so that the last message is a
      // reply and ends with the text that `open` waits for.
      const [role, text] = index % 2 ? ['assistant', reply] : ['user', `第 ${index} 个问题`];
      add.run(randomUUID(), conversationId, role, text, new Date(start + index * 1000).toISOString());
    }
  })();
}

/** Opens a conversation and waits until its end has been painted, then until nothing more is drawn. */
function open(page: Page, title: string) {
  return page.evaluate(async (wanted) => {
    const tasks: number[] = [];
    // The browser reports only tasks above 50 ms here, so a run without any yields 0 through the
    // `Math.max` below.
    const observer = new PerformanceObserver((list) =>
      tasks.push(...list.getEntries().map(({ duration }) => duration)),
    );
    observer.observe({ type: 'longtask' });
    // Both conversations end with the same text, so the text alone would already match the one
    // being left. The list has to be a different element as well.
    const earlier = document.querySelector('.messages');
    const started = performance.now();
    [...document.querySelectorAll('button')].find(({ textContent }) => textContent === wanted)?.click();
    const isThere = () => {
      const list = document.querySelector('.messages');
      return (
        list !== earlier && list?.querySelector('article:last-child .reply')?.textContent?.trimEnd().endsWith('结束。')
      );
    };
    while (!isThere()) await new Promise(requestAnimationFrame);
    // A timer set in a frame callback runs after that callback, which gives the browser the chance
    // to paint the frame before the clock is read.
    await new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)));
    const shown = performance.now() - started;
    let elements = 0;
    // The elements are counted every 300 ms until two counts in a row agree: 900, 1500, 1500 ends
    // the loop. The start values differ only so that it runs at least once. `shown` is fixed
    // before this, so the waiting lengthens only the watch for long tasks.
    for (let now = 1; now !== elements; now = document.querySelectorAll('.messages *').length) {
      elements = now;
      await new Promise((next) => setTimeout(next, 300));
    }
    observer.disconnect();
    return { shown, longest: Math.max(0, ...tasks) };
  }, title);
}

/** The time until the end of each conversation is on screen, and the longest task until all of the long one is drawn. */
async function measureOpening({ page }: Chat) {
  const long: number[] = [];
  const short: number[] = [];
  const tasks: number[] = [];
  // Long and short take turns, so each opening replaces the list of the other conversation, as
  // `open` requires.
  for (let round = 0; round < ROUNDS; round++) {
    const opened = await open(page, 'long');
    long.push(opened.shown);
    tasks.push(opened.longest);
    short.push((await open(page, 'short')).shown);
  }
  return { long: median(long), short: median(short), task: median(tasks) };
}

/**
 * The promise is kept rather than its result, so both measurements share one run of the
 * application, whichever asks first and even if the second asks before the first is done. A
 * failure is shared too.
 */
let opening: ReturnType<typeof measureOpening> | undefined;

async function timeToOpen() {
  opening ??= withChat(measureOpening);
  const { long, short } = await opening;
  return { value: long, reference: short, unit: 'ms', aim: `at most 2 times a conversation of ${SHORT} messages` };
}

async function longestTaskOfOpening() {
  opening ??= withChat(measureOpening);
  return { value: (await opening).task, unit: 'ms', aim: 'none above 50 ms, which counts as 0' };
}

async function send(page: Page, text: string) {
  await page.locator('.composer textarea').fill(text);
  await page.locator('.composer textarea').press('Enter');
}

const replyEnds = (page: Page) =>
  page.waitForFunction(() => document.querySelector('[aria-label="发送"]'), undefined, {
    polling: 200,
    timeout: 120_000,
  });

/** How many frames pass until a piece that has arrived is on screen, at worst. */
function framesUntilShown() {
  return withChat(async ({ page, cloud }) => {
    await open(page, 'long');
    // The text is 4,000 characters without any markup, so the length on screen can be compared
    // directly with the number of characters that arrived.
    await cloud.control('POST /replies', [{ content: '一二三四五'.repeat(800), gap_ms: 7 }]);
    await page.evaluate(() => {
      // `since` is the frame in which the oldest piece not yet shown arrived, and 0 means that
      // nothing is waiting. The state hangs on `window` so that a later `evaluate` can read
      // `most`.
      const state = { frame: 0, arrived: 0, since: 0, most: 0 };
      Object.assign(window, { state });
      api.chat.onStream((event) => {
        if (event.type !== 'content') return;
        if (!state.since) state.since = state.frame;
        state.arrived += event.content.length;
      });
      const watch = () => {
        state.frame++;
        // The count is taken before the timer, so a piece that arrives in between isn't expected
        // on screen yet.
        const arrived = state.arrived;
        setTimeout(() => {
          const shown = [...document.querySelectorAll('.reply')].at(-1)?.textContent?.length ?? 0;
          if (!state.since || shown < arrived) return;
          // A piece that arrived in frame 10 and is found on screen in frame 12 counts as 2.
          // Clearing `since` lets the next arrival start a new wait.
          state.most = Math.max(state.most, state.frame - state.since);
          state.since = 0;
        });
        requestAnimationFrame(watch);
      };
      requestAnimationFrame(watch);
    });
    await send(page, '继续');
    await replyEnds(page);
    const value = await page.evaluate(() => (window as unknown as { state: { most: number } }).state.most);
    return { value, unit: 'frames', aim: 'the next frame or the one after it' };
  });
}

function longestTaskOfStream() {
  return withChat(async ({ page, cloud }) => {
    await open(page, 'long');
    await cloud.control('POST /replies', [{ content: longReply, gap_ms: 1 }]);
    const value = await longestTaskOf(page, async () => {
      await send(page, '写长一点');
      await replyEnds(page);
    });
    return { value, unit: 'ms', aim: 'none above 50 ms, which counts as 0' };
  });
}

function timeToStop() {
  return withChat(async ({ page }) => {
    await page.evaluate(async () => {
      for (const { id } of await api.bot.invoke('list')) await api.bot.invoke('update', id, { tool_approval: 'off' });
    });
    await open(page, 'short');
    const times: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      await send(page, '/tool run_command {"command": "sleep 30"}');
      // The stop button is pressed only once the call is on screen, so the turn is in the middle
      // of its command.
      await page.getByText('> calling: run_command').waitFor();
      // The click and the clock both run inside the page, so no round trip between Playwright and
      // the browser is counted.
      times.push(
        await page.evaluate(async () => {
          const started = performance.now();
          document.querySelector<HTMLElement>('[aria-label="中断当前回复"]')?.click();
          while (!document.querySelector('[aria-label="发送"]')) await new Promise(requestAnimationFrame);
          return performance.now() - started;
        }),
      );
    }
    return { value: median(times), unit: 'ms', aim: 'at most 250 ms' };
  });
}

export const measurements = [
  { name: 'a streamed piece, from its arrival to the screen', run: framesUntilShown },
  { name: `the longest task while a long reply streams into ${LONG} messages`, run: longestTaskOfStream },
  { name: `opening a conversation of ${LONG} messages at its end`, run: timeToOpen },
  { name: 'the longest task until all of it is drawn', run: longestTaskOfOpening },
  { name: 'from the stop button to the send button, in the middle of a command', run: timeToStop },
];
