// Paths and addresses as text, of whichever system they are.

export const fileNameOf = (path: string) => path.split(/[/\\]/).at(-1) ?? '';

/** In lower case and without its dot. A name that only begins with a dot has none. */
export const extensionOf = (path: string) => /.\.([^.]*)$/.exec(fileNameOf(path))?.[1]?.toLowerCase() ?? '';

export function isWebAddress(value: unknown): value is `${string}://${string}` {
  return typeof value === 'string' && /^https?:\/\//i.test(value);
}

/** For addresses that a service names: a path in their place would lead to the user's own files, and is passed over. */
export function firstWebAddress(...values: unknown[]): string {
  return values.find(isWebAddress) ?? '';
}
