// What our window shows while the services start: the empty sheet, already in the scheme that the page will have.
import type { ServerResponse } from 'node:http';
import { THEME_KEY } from '#common/boot';
import { escapeHtml } from './pages';

/** Chooses the scheme as the page's own first script does. */
const SHEET = `<script>
  const theme = localStorage.getItem('${THEME_KEY}') || 'system';
  const isDark = theme === 'dark' || (theme === 'system' && matchMedia('(prefers-color-scheme: dark)').matches);
  document.documentElement.style.background = isDark ? '#1b1817' : '#f9f7f5';
</script><body>`;

/** The browser paints the first part as soon as it arrives; the rest leads to the page. */
export async function keepWaiting(response: ServerResponse, appName: string, whenLetIn: Promise<void>) {
  response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', 'Cache-Control': 'no-store' });
  response.write(`<!doctype html><title>${escapeHtml(appName)}</title>${SHEET}`);
  await whenLetIn;
  response.end('<script>location.replace("/")</script>');
}
