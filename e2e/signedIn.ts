import type { Page } from 'playwright-core';
import { startTestCloud, type TestCloud } from '#cloud-standin/testing';
import { type Application, type ApplicationOptions, startApplication } from './application';

export interface SignedIn {
  cloud: TestCloud;
  application: Application;
  page: Page;
  stop(): Promise<void>;
}

/** The application with a cloud of its own, and the demo user signed in. */
export async function startSignedIn({ env, ...options }: ApplicationOptions = {}): Promise<SignedIn> {
  const cloud = await startTestCloud({ seed: 'demo' });
  const application = startApplication({ ...options, env: { TRELLISK_CLOUD: cloud.url, ...env } });
  const page = await application.page();
  await signInByForm(page);
  const stop = async () => {
    await application.stop();
    await cloud.stop();
  };
  return { cloud, application, page, stop };
}

/** Signs in by the form, as the stand-in's demo user unless another is named. */
export async function signInByForm(page: Page, username = 'demo_user', password = 'demo1234') {
  await page.getByLabel('用户名', { exact: true }).fill(username);
  await page.getByLabel('密码', { exact: true }).fill(password);
  await page.getByLabel('密码', { exact: true }).press('Enter');
  await page.getByRole('navigation', { name: '账号与设置' }).waitFor();
}

/** Opens a page of the application by its address. */
export async function openAddress(page: Page, address: string) {
  await page.evaluate((hash) => {
    location.hash = hash;
  }, address);
}
