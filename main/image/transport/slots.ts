// Limits the image calls that are out at a time, whoever asked for them.

const MAX_CONCURRENT_API_CALLS = 6;

let activeCalls = 0;
/** In order of arrival; there are any only while all slots are taken. */
const waiters = new Set<() => void>();

/** Runs `call` once a slot is free, and frees that slot however the call ends. */
export async function inApiSlot<T>(waitMs: number, call: () => Promise<T>): Promise<T> {
  await acquireApiSlot(waitMs);
  try {
    return await call();
  } finally {
    releaseApiSlot();
  }
}

function acquireApiSlot(waitMs: number): Promise<void> {
  if (activeCalls < MAX_CONCURRENT_API_CALLS) {
    activeCalls++;
    return Promise.resolve();
  }
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      waiters.delete(wake);
      reject(new Error(`生图并发等待超时（>${waitMs / 1000}s），可能存在未释放的并发槽位，请稍后重试`));
    }, waitMs);
    function wake() {
      waiters.delete(wake);
      clearTimeout(timer);
      resolve();
    }
    waiters.add(wake);
  });
}

/** The slot passes to the first waiter without ever being free, so that no newcomer gets in between. */
function releaseApiSlot(): void {
  const [wakeFirst] = waiters;
  if (wakeFirst) wakeFirst();
  else activeCalls--;
}
