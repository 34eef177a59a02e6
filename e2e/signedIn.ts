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

/** What is played in the cloud from then on meets the back end's requests alone, and none that the page sends by itself. */
export const cutPageOff = (page: Page, cloud: TestCloud) => page.route(`${cloud.url}/**`, (route) => route.abort());

/** Keeps back what the page asks these services of the back end, until the function that it answers is called. */
export async function holdRequests(page: Page, ...services: ('backup' | 'imageGen' | 'settings')[]) {
  await page.evaluate((names) => {
    const released = new Promise((release) => addEventListener('release', release));
    for (const name of names) {
      const invoke = api[name].invoke as (...input: unknown[]) => unknown;
      Object.assign(api[name], { invoke: (...input: unknown[]) => released.then(() => invoke(...input)) });
    }
  }, services);
  return () => page.evaluate(() => dispatchEvent(new Event('release')));
}

/** Opens a page of the application by its address. */
export async function openAddress(page: Page, address: string) {
  await page.evaluate((hash) => {
    location.hash = hash;
  }, address);
}
