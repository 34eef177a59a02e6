import type { Page } from 'playwright-core';

/** Signs in as the stand-in's demo user, by the form. */
export async function signInByForm(page: Page) {
  await page.getByLabel('用户名', { exact: true }).fill('demo_user');
  await page.getByLabel('密码', { exact: true }).fill('demo1234');
  await page.getByLabel('密码', { exact: true }).press('Enter');
  await page.getByRole('navigation', { name: '账号与设置' }).waitFor();
}

/** Opens a page of the application by its address. */
export async function openAddress(page: Page, address: string) {
  await page.evaluate((hash) => {
    location.hash = hash;
  }, address);
}
