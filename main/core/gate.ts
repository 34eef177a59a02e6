// One gate for whatever moves the user's files: requests of the pages wait before it, background work rests behind it.

interface BackgroundWork {
  /** Stops the work; a promise is waited for. */
  pause(): unknown;
  /** Starts it again, where it goes on by itself. */
  resume?(): void;
}

const registered: BackgroundWork[] = [];
let moving: Promise<unknown> | undefined;

const writesUnderWay = new Set<Promise<unknown>>();
const heldWrites: (() => void)[] = [];
/** A move takes its rest back when it is over; the quit never does. */
let rests = 0;

/** Registers work that writes records or files on its own. Works are paused in the order of their registration. */
export function registerBackgroundWork(work: BackgroundWork): void {
  registered.push(work);
}

/** Called before files are moved, and by the quit steps before the store closes. */
export async function pauseBackgroundWork(): Promise<void> {
  for (const work of registered) {
    try {
      await work.pause();
    } catch (error) {
      console.error('Pausing background work failed:', error); // the others must rest all the same
    }
  }
  rests++; // only now: a work that comes to rest may wait for its own last write
  await Promise.allSettled(writesUnderWay);
}

/**
 * Runs one step of background work that touches the store or files, for work that needs no registration beyond that.
 * While files are moved the step waits, and after the quit has begun it never runs; a move and the quit wait for the
 * steps under way. So a step never waits for a service, and never for another step.
 */
export async function writeBehindGate<T>(write: () => T): Promise<Awaited<T>> {
  while (rests) await new Promise<void>((release) => heldWrites.push(release));
  const written = Promise.resolve(write()); // in the same step as the test above
  writesUnderWay.add(written);
  try {
    return await written;
  } finally {
    writesUnderWay.delete(written);
  }
}

/** Runs what a page asks for; while files are moved, it waits. */
export async function passGate<T>(run: () => T): Promise<Awaited<T>> {
  while (moving) await moving;
  return await run(); // in the same step as the test above, so that no move begins between them
}

/**
 * Runs `move` while requests wait and background work rests. With `staysShut` only a failure opens the gate again: for
 * a move that ends in a restart, so that no late write lands in what it brought.
 */
export async function whileOthersWait<T>(move: () => Promise<T>, { staysShut = false } = {}): Promise<T> {
  while (moving) await moving; // no call between this test and the next line, so that only one gets through
  let release = () => {};
  moving = new Promise<void>((resolve) => {
    release = resolve;
  });

  function open() {
    moving = undefined;
    release();
    rests--;
    for (const releaseWrite of heldWrites.splice(0)) releaseWrite();
    for (const work of registered) work.resume?.();
  }

  const result = await pauseBackgroundWork()
    .then(move)
    .catch((error) => {
      open();
      throw error;
    });
  if (!staysShut) open();
  return result;
}
