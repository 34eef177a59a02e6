// Code blocks: a header with the language and a copy button, then the code, first plain and coloured a moment later.
import { languageOf } from './codeLanguages';
import { splitLines } from './codeLines';
import { drawLater } from './drawLater';

/** Some code makes the colouring endless; it stays plain. */
const LIMIT_MS = 5000;

function element(name: string, className: string, ...children: (Node | string)[]): HTMLElement {
  const made = document.createElement(name);
  if (className) made.className = className;
  made.append(...children);
  return made;
}

/** Some lines of code. Out of sight they are not laid out, and only their size is known. */
function createPiece(text: string): HTMLElement {
  const piece = element('span', '', text);
  const lines = text.replace(/\n$/, '').split('\n');
  const columns = Math.max(...lines.map((line) => line.length + (line.match(/[\u2e80-\uffef]/g)?.length ?? 0)));
  piece.style.containIntrinsicSize = `${columns}ch calc(${lines.length} * var(--code-line))`;
  return piece;
}

export function createCodeBlock(name: string, text: string): HTMLElement {
  const language = languageOf(name);
  const label = language ? name : 'plaintext';
  const copy = element('button', 'copy-btn', '复制');
  copy.setAttribute('type', 'button');
  copy.dataset.action = 'copy-code';
  const header = element('div', 'code-block-header', element('span', 'code-lang', label), copy);
  const code = element('code', `language-${label}`, ...splitLines(text).map(createPiece));
  if (language && language !== 'plaintext') code.dataset.language = language;
  const scrolled = element('pre', '', code);
  scrolled.tabIndex = 0;
  return element('div', 'code-block-wrapper', header, scrolled);
}

/** How long new blocks wait, so that they are laid out when they are asked whether they can be seen */
const LAYOUT_MS = 50;

const drawn = new Set<Element>();
const waiting: HTMLElement[] = [];
let isColouring = false;

/** For blocks that are complete. Colours make many elements, so only what comes near the reader gets them. */
export function colourCode(root: Element) {
  if (!drawn.size) setTimeout(colourDrawn, LAYOUT_MS);
  drawn.add(root);
}

function colourDrawn() {
  for (const root of drawn) colourVisible(root);
  drawn.clear();
}

document.addEventListener('contentvisibilityautostatechange', (event) => {
  if (!(event as ContentVisibilityAutoStateChangeEvent).skipped) colourVisible(event.target as Element);
});

function colourVisible(root: Element) {
  for (const code of root.querySelectorAll<HTMLElement>('code[data-language]')) {
    if (code.checkVisibility({ contentVisibilityAuto: true })) waiting.push(code);
  }
  if (!isColouring) void colourWaiting();
}

async function colourWaiting() {
  isColouring = true;
  for (let code = waiting.pop(); code; code = waiting.pop()) {
    const text = code.textContent;
    const { language } = code.dataset;
    if (!language || !code.isConnected) continue;
    delete code.dataset.language; // its colours are on their way
    const pieces = await colour(language, text);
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
