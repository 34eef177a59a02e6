// Numbers that never come twice, not even in a later run: the application remembers videos, templates and deletions
// by the ids it was given.
let last = 0;

/** The time in milliseconds, moved on when it was handed out before. */
export function newId(): number {
  last = Math.max(last + 1, Date.now());
  return last;
}
