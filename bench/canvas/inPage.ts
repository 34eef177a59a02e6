// Each of these is sent to the page by itself, and so uses nothing from outside.
import type { ShowPlainGraph } from './plainGraph';

export type Shown = { address: string } | { plain: Parameters<ShowPlainGraph> };

/** Opens the editor or the plain graph. Answers the time until all cards stand, and that of a frame in motion. */
export async function openAndMove([shown, count]: readonly [Shown, number]) {
  const frame = () => new Promise(requestAnimationFrame);
  const { showPlainGraph } = window as unknown as { showPlainGraph: ShowPlainGraph };

  const start = performance.now();
  const close = 'plain' in shown ? showPlainGraph(...shown.plain) : () => location.assign('#/canvas');
  if ('address' in shown) location.assign(`#${shown.address}`);
  // A scale that begins with 0. is below full size: the view has been fitted around the cards.
  const isFitted = () => document.querySelector('.vue-flow__transformationpane[style*="scale(0."]');
  while (!isFitted() || document.querySelectorAll('.vue-flow__node[style*="visible"]').length < count) await frame();
  // A frame's callback runs before that frame is painted, so only the second one tells that the
  // last change was painted.
  await frame();
  await frame();
  const opening = performance.now() - start;

  // The mean over 30 frames, each with one move of the pointer. It starts 4 pixels inside the
  // element's corner and ends 64 pixels right of that corner and 34 below it.
  async function frameWhileMoving(selector: string) {
    const FRAMES = 30;
    const element = document.querySelector(selector) as Element;
    const { x, y } = element.getBoundingClientRect();
    const send = (type: string, step: number) => {
      const at = { clientX: x + 4 + step * 2, clientY: y + 4 + step };
      element.dispatchEvent(new MouseEvent(type, { ...at, bubbles: true, view: window, buttons: 1 }));
    };
    send('mousedown', 0);
    const begin = performance.now();
    for (let step = 1; step <= FRAMES; step++) {
      send('mousemove', step);
      await frame();
    }
    const time = (performance.now() - begin) / FRAMES;
    // Back to the start before letting go, so that the node or the view lies where it did and the
    // next motion begins alike.
    send('mousemove', 0);
    send('mouseup', 0);
    await frame();
    return time;
  }

  const dragging = await frameWhileMoving('.vue-flow__node');
  const panning = await frameWhileMoving('.vue-flow__pane');
  const zoomIn = { deltaY: -1400, clientX: 700, clientY: 400, bubbles: true }; // to about full size
  document.querySelector('.vue-flow__pane')?.dispatchEvent(new WheelEvent('wheel', zoomIn));
  await new Promise((ended) => setTimeout(ended, 500));
  const panningNear = await frameWhileMoving('.vue-flow__pane');
  close();
  // Cards left over would count towards the next opening.
  while (document.querySelector('.vue-flow__node')) await frame();
  return { opening, dragging, panning, panningNear };
}

/** Runs one text-to-image node alone. Answers the longest task until its result shows, and how many cards changed. */
export async function watchOneRun(chain: number) {
  // Takes every other wide card, so chain 3 runs the seventh.
  const card = document.querySelectorAll('.node-card.wide')[chain * 2] as HTMLElement;
  const changed = new Set<Element | null | undefined>();
  const observer = new MutationObserver((records) => {
    // A changed text has no closest of its own, hence the step to its parent. The set counts a
    // node once however often it changes.
    for (const { target } of records) changed.add(target.parentElement?.closest('.vue-flow__node'));
  });
  const everything = { subtree: true, childList: true, attributes: true, characterData: true };
  for (const each of document.querySelectorAll('.node-card')) observer.observe(each, everything);

  card.querySelector<HTMLElement>('.body > button:last-child')?.dispatchEvent(new MouseEvent('click'));
  let longest = 0;
  // Each turn waits for one timer, which comes late by as long as other tasks hold the thread; the
  // longest delay stands for the longest task. naturalWidth stays 0 until the picture has loaded.
  while (!card.querySelector('img')?.naturalWidth) {
    const start = performance.now();
    await new Promise((next) => setTimeout(next));
    longest = Math.max(longest, performance.now() - start);
  }
  observer.disconnect();
  return { longest, cards: changed.size };
}
