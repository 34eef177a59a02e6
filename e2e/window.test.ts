/*
 * Starts the application, checks through its page the title, the data directory reported by the
 * back end and the date format, then stops it.
 */
import { expect, test } from 'vitest';
import { startApplication } from './application.js';

test('the window shows the page, and the page reaches the back end', async () => {
  const application = startApplication();
  const page = await application.page();
  expect(await page.title()).toBe('Trellisk');
  expect(await page.evaluate(() => api.dataDir.get())).toBe(application.userData);
  expect(await page.evaluate(() => new Date(0).toLocaleDateString())).toBe('1970/1/1');
  await application.stop();
});
