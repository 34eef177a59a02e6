// Code blocks: a header with the language and a copy button, then the code, first plain and coloured a moment later.
import { languageOf } from './codeLanguages';
import { splitLines } from './codeLines';
import { drawLater } from './slices';

/** Some code makes the colouring endless; it stays plain. */
const LIMIT_MS = 5000;

function element(name: string, className: string, ...children: (Node | string)[]): HTMLElement {
  const made = document.createElement(name);
  if (className) made.className = className;
  made.append(...children);
  return made;
}

export function createCodeBlock(name: string, text: string): HTMLElement {
  const language = languageOf(name);
  const label = language ? name : 'plaintext';
  const copy = element('button', 'copy-btn', '复制');
  copy.setAttribute('type', 'button');
  copy.dataset.action = 'copy-code';
  const header = element('div', 'code-block-header', element('span', 'code-lang', label), copy);
  const code = element('code', `language-${label}`, ...splitLines(text).map((piece) => element('span', '', piece)));
  code.dataset.language = language ?? 'plaintext';
  return element('div', 'code-block-wrapper', header, element('pre', '', code));
}

const waiting: HTMLElement[] = [];
let isColouring = false;

/** For blocks that are complete and in the page. */
export function colourCode(root: ParentNode) {
  waiting.push(...root.querySelectorAll<HTMLElement>('code[data-language]:not([data-language="plaintext"])'));
  if (!isColouring) void colourWaiting();
}

async function colourWaiting() {
  isColouring = true;
  for (let code = waiting.pop(); code; code = waiting.pop()) {
    const text = code.textContent;
    if (!code.isConnected) continue;
    const pieces = await colour(code.dataset.language ?? '', text);
    if (pieces && code.textContent === text) drawLater(putIn(pieces, code));
  }
  isColouring = false;
}

let worker: Worker | undefined;

function colour(language: string, code: string): Promise<string[] | undefined> {
  worker ??= new Worker(new URL('./highlight.worker.ts', import.meta.url), { type: 'module' });
  const asked = worker;
  return new Promise((resolve) => {
    const giveUp = () => {
      asked.terminate();
      worker = undefined;
      resolve(undefined);
    };
    const limit = setTimeout(giveUp, LIMIT_MS);
    asked.onerror = giveUp;
    asked.onmessage = ({ data }) => {
      clearTimeout(limit);
      resolve(data);
    };
    asked.postMessage({ language, code });
  });
}

function* putIn(pieces: string[], code: HTMLElement) {
  for (const [index, html] of pieces.entries()) {
    const piece = code.children[index];
    if (piece) piece.innerHTML = html;
    yield;
  }
}
