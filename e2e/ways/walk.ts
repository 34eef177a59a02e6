// What the ways across the areas share: moving about as a user does, and seeing that pictures show and videos play.
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, onTestFinished } from 'vitest';
import type { TestCloud } from '#cloud-standin/testing';
import { type ApplicationOptions, newUserData, noProcessLeft, startApplication } from '../application';
import { buttonsOf } from '../controls';
import { openAddress, type SignedIn, startSignedIn } from '../signedIn';

/** An installation for the length of one test, which may restart itself meanwhile. */
export async function install(options: ApplicationOptions = {}): Promise<SignedIn> {
  const userData = newUserData();
  const running = await startSignedIn({ dialogs: [], ...options, userData });
  onTestFinished(async () => {
    await startApplication({ userData, args: ['--quit'], program: options.program }).ended;
    await running.stop();
    await noProcessLeft(userData);
    rmSync(join(userData, '..'), { recursive: true, force: true });
  });
  await running.cloud.control('PATCH /timing', { chunk_ms: 0, image_ms: 0, matting_ms: 0, video_ms: 0 });
  return running;
}

/** An error that the page throws fails the test. */
export function walk(page: Page) {
  const errors: Error[] = [];
  page.on('pageerror', (error) => errors.push(error));
  onTestFinished(() => expect(errors).toEqual([]));

  const { button, click } = buttonsOf(() => page);
  const see = (text: string | RegExp) => page.getByText(text).first().waitFor();
  const arriveAt = (title: string) => page.getByRole('heading', { name: title, exact: true, level: 1 }).waitFor();
  const prompt = () => page.locator('.prompt-box textarea').first();

  async function visit(address: string, title: string) {
    await openAddress(page, address);
    await arriveAt(title);
  }

  async function choose(list: string, option: string | RegExp, within: Page | Locator = page) {
    await within.getByRole('combobox', { name: list, exact: true }).click();
    await page.getByRole('option', { name: option }).first().click();
    await page.getByRole('listbox').waitFor({ state: 'detached' });
  }

  /** Fills the form of "AI 生图". */
  async function describePicture(text: string, model: RegExp) {
    await prompt().click();
    await page.getByRole('dialog').getByRole('textbox').fill(text);
    await click('保存');
    await choose('生图模型', 'Cloud Models');
    await choose('生图模型：模型', model);
  }

  /** Opens a new conversation with the only agent, and answers the way to say something in it. */
  async function startConversation() {
    await visit('/bots', '智能体');
    await click('开始对话');
    await click('新建对话');
    await page.getByRole('article').first().waitFor({ state: 'detached' });
    await button(/^对话：DeepSeek Chat/).waitFor();
    return async (text: string) => {
      await page.getByRole('textbox', { name: '编辑消息' }).fill(text);
      await click('发送'); // waits for the end of the answer before, as "Enter" doesn't
    };
  }

  return { button, click, see, arriveAt, prompt, visit, choose, describePicture, startConversation };
}

/** So many pictures stand there, and each is decoded and no placeholder, which is 32 pixels wide. */
export async function expectPictures(within: Locator, count: number) {
  const states = () =>
    within.locator('img').evaluateAll((all: HTMLImageElement[]) =>
      all.map((image) => {
        image.loading = 'eager';
        return image.naturalWidth > 32 ? 'shows' : image.src.slice(0, 300);
      }),
    );
  await expect.poll(states).toEqual(Array(count).fill('shows'));
}

/** From its file, not from the cloud's address, which lasts a day */
export async function expectPlaying(within: Locator) {
  const player = within.locator('video[src^="/file?"]');
  await player.evaluate((video: HTMLVideoElement) => Object.assign(video, { muted: true }).play());
  await expect.poll(() => player.evaluate((video: HTMLVideoElement) => video.currentTime)).toBeGreaterThan(0);
}

/** The bodies of what was posted there, oldest first */
export async function postsTo(cloud: TestCloud, path: string): Promise<Record<string, unknown>[]> {
  const { requests } = await cloud.control(`GET /requests?path=${path}`);
  return requests.flatMap(({ method, body }: { method: string; body: object }) => (method === 'POST' ? [body] : []));
}
