// What our window shows while the services start: the empty sheet, already in the scheme that the page will have.
import type { ServerResponse } from 'node:http';
import { setTimeout as pause } from 'node:timers/promises';
import { THEME_KEY } from '#common/protocol/boot';
import { escapeHtml } from './pages';

/** The sheet is one more page to load and to leave, which a short wait is not worth. */
const SHEET_AFTER_MS = 250;

/** Chooses the scheme as the page's own first script does. */
const SHEET = `<script>
  const theme = localStorage.getItem('${THEME_KEY}') || 'system';
  const isDark = theme === 'dark' || (theme === 'system' && matchMedia('(prefers-color-scheme: dark)').matches);
  document.documentElement.style.background = isDark ? '#1b1817' : '#f9f7f5';
</script><body>`;

/** Leads straight to the page when that is soon ready. Else the browser paints the first part, and the rest leads on. */
export async function keepWaiting(response: ServerResponse, appName: string, whenLetIn: Promise<void>) {
  if (await Promise.race([whenLetIn.then(() => true), pause(SHEET_AFTER_MS, false)])) {
    response.writeHead(303, { Location: '/', 'Cache-Control': 'no-store' }).end();
    return;
  }
  response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', 'Cache-Control': 'no-store' });
  response.write(`<!doctype html><title>${escapeHtml(appName)}</title>${SHEET}`);
  await whenLetIn;
  response.end('<script>location.replace("/")</script>');
}
