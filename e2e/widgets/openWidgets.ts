// Opens the widgets page in a browser of its own: no back end runs behind it.
import { fileURLToPath } from 'node:url';
import { chromium, type Page } from 'playwright-core';
import { createServer } from 'vite';
import { findBrowsers } from '#desktop/browsers';

export interface WidgetsPage {
  page: Page;
  show(tab: string): Promise<void>;
  close(): Promise<void>;
}

export async function openWidgets(): Promise<WidgetsPage> {
  const server = await createServer({
    configFile: fileURLToPath(new URL('vite.config.ts', import.meta.url)),
    logLevel: 'error',
    server: { port: 0, hmr: false },
  });
  await server.listen();
  const browser = await chromium.launch({
    executablePath: findBrowsers()[0],
    args: ['--disable-background-networking', '--disable-component-update', '--disable-quic'],
  });
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
  return {
    page,
    async show(tab) {
      await page.goto('about:blank');
      await page.goto(`${server.resolvedUrls?.local[0]}#${tab}`);
      await page.waitForSelector('main');
    },
    async close() {
      await browser.close();
      await server.close();
    },
  };
}
