import type { Desktop } from '#desktop/interface';

let current: Desktop | undefined;

/** Called once at start, and by tests that put their own layer in place. */
export function provideDesktop(desktop: Desktop): void {
  current = desktop;
}

export function getDesktop(): Desktop {
  if (!current) throw new Error('The desktop layer is not there yet');
  return current;
}
