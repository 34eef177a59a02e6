// Each of these is sent to the page by itself, and so uses nothing from outside.

type Chain = { source: string; target: string }[];
export type LayOutAlone = (sizes: { id: string; width: number; height: number }[], edges: Chain) => void;

/** With the layout menu open. Answers the time until the cards stand elsewhere, and that of the library alone. */
export async function arrange([label, edges]: readonly [string, Chain]) {
  const frame = () => new Promise(requestAnimationFrame);
  const cards = [...document.querySelectorAll<HTMLElement>('.vue-flow__node')];
  const sizes = cards.map((card) => ({
    id: card.dataset.id ?? '',
    width: card.offsetWidth,
    height: card.offsetHeight,
  }));
  const places = () => cards.map((card) => card.style.transform).join();
  const before = places();

  let start = performance.now();
  [...document.querySelectorAll<HTMLElement>('[role="menuitem"]')]
    .find((item) => item.textContent?.trim() === label)
    ?.click();
  while (places() === before) await frame();
  await frame();
  const value = performance.now() - start;

  await new Promise((idle) => requestIdleCallback(idle));
  start = performance.now();
  (window as unknown as { layOutAlone: LayOutAlone }).layOutAlone(sizes, edges);
  return { value, reference: performance.now() - start };
}

/** Answers the time until the card's frames are stored. */
export async function extractOnCard() {
  const card = document.querySelector('.node-card.wide') as HTMLElement;
  const start = performance.now();
  card.querySelector<HTMLElement>('.body > button:last-child')?.click();
  for (const status of ['running', 'done']) {
    while (card.dataset.status !== status) await new Promise((next) => setTimeout(next, 4));
  }
  return performance.now() - start;
}

/** Answers the time in which the browser seeks, awaits, draws and encodes the frames at those times. */
export async function extractAlone([url, times]: readonly [string, number[]]) {
  const start = performance.now();
  const video = Object.assign(document.createElement('video'), { muted: true, preload: 'auto' });
  const shown = () => new Promise((done) => video.requestVideoFrameCallback(done));
  video.src = URL.createObjectURL(await (await fetch(url)).blob());
  await shown();
  const canvas = Object.assign(document.createElement('canvas'), {
    width: video.videoWidth,
    height: video.videoHeight,
  });
  for (const time of times) {
    const arrived = Promise.all([
      shown(),
      new Promise((done) => video.addEventListener('seeked', done, { once: true })),
    ]);
    video.currentTime = time;
    await arrived;
    canvas.getContext('2d')?.drawImage(video, 0, 0);
    await new Promise((done) => canvas.toBlob(done));
  }
  return performance.now() - start;
}
