// Opens the widgets page in a browser of its own: no back end runs behind it.
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromium, type Page } from 'playwright-core';
import { build, preview } from 'vite';
import { findBrowsers } from '#desktop/browsers';
import { PATIENCE_MS } from '../application';
import { keepNotices } from '../notices';

export interface WidgetsPage {
  page: Page;
  /**
   * Loads the page anew with this tab and resolves once its main element is visible.
   */
  show(tab: string): Promise<void>;
  close(): Promise<void>;
}

/**
 * Builds the page, serves it and starts the browser, in that order. The caller owns the result and
 * must close it, or the browser and the server keep running.
 */
export async function openWidgets(): Promise<WidgetsPage> {
  const options = {
    configFile: fileURLToPath(new URL('vite.config.ts', import.meta.url)),
    logLevel: 'error',
    build: { outDir: mkdtempSync(join(tmpdir(), 'trellisk-widgets-')) },
  } as const;
  await build(options);
  // Takes the same options as the build, so it serves the directory just written. Port 0 lets the
  // system pick a free one, which is why show reads the address from the server.
  const server = await preview({ ...options, preview: { port: 0 } });
  const browser = await chromium.launch({
    executablePath: findBrowsers()[0],
    timeout: PATIENCE_MS,
    args: ['--disable-background-networking', '--disable-component-update', '--disable-quic'],
  });
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
  page.setDefaultTimeout(PATIENCE_MS);
  await keepNotices(page);
  return {
    page,
    async show(tab) {
      // Going to an address that differs only after "#" would not reload the page, and the state
      // of the test before would remain.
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
