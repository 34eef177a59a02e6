// Paths and addresses as text, of whichever system they are.

export const fileNameOf = (path: string) => path.split(/[/\\]/).at(-1) ?? '';

export function isWebAddress(value: unknown): value is `${string}://${string}` {
  return typeof value === 'string' && /^https?:\/\//i.test(value);
}
