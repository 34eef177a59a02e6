// The page of a start that cannot go on. It needs no script, and nothing of the pages that may be what is missing.
import type { ServerResponse } from 'node:http';
import { escapeHtml } from './pages';

const STYLE = `
  :root { color-scheme: light dark; --ground: #f9f7f5; --paper: #fff; --line: #e4e0dc; --text: #27221e; --quiet: #56504b; --hover: #f2efec; }
  @media (prefers-color-scheme: dark) {
    :root { --ground: #1b1817; --paper: #24211f; --line: #3e3a36; --text: #eae7e3; --quiet: #c1bdb7; --hover: #312d2a; }
  }
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: var(--ground); color: var(--text);
    font: 13px/20px "PingFang SC", "Microsoft YaHei UI", "Noto Sans CJK SC", "WenQuanYi Micro Hei", system-ui, sans-serif; }
  main { width: min(520px, calc(100vw - 64px)); padding: 24px; border: 1px solid var(--line); border-radius: 12px; background: var(--paper); }
  h1 { margin: 0 0 8px; font-size: 15px; line-height: 24px; }
  p { margin: 0 0 20px; color: var(--quiet); font-size: 14px; line-height: 24px; white-space: pre-wrap; overflow-wrap: anywhere; }
  form { display: flex; gap: 8px; justify-content: flex-end; }
  button { height: 32px; padding: 0 14px; border: 1px solid var(--line); border-radius: 8px; background: var(--paper); color: inherit; font: inherit; }
  button:hover { background: var(--hover); }
  button:first-child { order: 1; border-color: #e5652a; background: #e5652a; color: #fff; font-weight: 600; }
  button:first-child:hover { background: #c2491e; }
  button:focus-visible { outline: 2px solid #f27638; outline-offset: 2px; }`;

export interface StartFailure {
  reason: string;
  /** Whether the store is damaged, so that the user may begin an empty one beside it */
  offersEmptyStore: boolean;
}

const EMPTY_STORE = `<p>也可以用一个空的数据库启动：损坏的文件会改名保留在原处，启动后可以在「设置」→「数据备份」中恢复备份。</p>`;

export function sendStartFailure(response: ServerResponse, appName: string, failure: StartFailure) {
  const name = escapeHtml(appName);
  response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', 'Cache-Control': 'no-store' });
  response.end(`<!doctype html>
<html lang="zh-CN"><head><meta charset="utf-8"><title>${name}</title><link rel="icon" href="/icon.png"><style>${STYLE}</style></head>
<body><main><h1>${name} 无法启动</h1><p>${escapeHtml(failure.reason)}</p>${failure.offersEmptyStore ? EMPTY_STORE : ''}
<form method="post"><button formaction="/start/retry" autofocus>重试</button>${failure.offersEmptyStore ? '<button formaction="/start/anew">用空数据库启动</button>' : ''}<button formaction="/start/quit">退出</button></form>
</main></body></html>`);
}
