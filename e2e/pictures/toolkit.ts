// Drives the image toolkit, for its test and its measurements.

import { buttonsOf } from '../controls';
import { openAddress, type SignedIn } from '../signedIn';

export function driveToolkit({ page, application }: SignedIn) {
  const { click } = buttonsOf(() => page);

  /** Answers the open source dialog with files of the computer. */
  async function choose(paths: string[]) {
    application.answerDialogs(paths);
    await click('本地添加');
    await page.getByRole('button', { name: '本地添加' }).waitFor({ state: 'detached' });
  }

  async function clickCard(label: string) {
    await openAddress(page, '/image-toolkit');
    await page.getByPlaceholder('搜索功能').waitFor();
    await page.getByRole('main').getByText(label, { exact: true }).click();
  }

  async function openTool(label: string, paths: string[]) {
    await clickCard(label);
    await choose(paths);
    await page.getByRole('button', { name: /到图库$/ }).waitFor();
    await page.getByText('正在加载图片').waitFor({ state: 'detached' });
  }

  const filed = async () => (await page.evaluate(() => api.gallery.invoke('listItemsPaged', null, '', 1, 1000))).items;

  /** Saves through the dialog, and answers what has come into the gallery, oldest first. */
  async function save(name?: string) {
    const before = new Set((await filed()).map(({ id }) => id));
    await click(/到图库$/);
    await page.getByLabel('文件名').waitFor();
    if (name !== undefined) await page.getByLabel('文件名').fill(name);
    await click('保存');
    await page.getByRole('button', { name: /到图库$/ }).waitFor();
    return (await filed()).filter(({ id }) => !before.has(id)).reverse();
  }

  /** The preview, once it shows what would be saved */
  async function settledPreview() {
    const preview = page.locator('canvas[aria-busy="false"]');
    await preview.waitFor();
    return preview;
  }

  return { click, choose, clickCard, openTool, save, settledPreview };
}
