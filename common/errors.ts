/** The message of whatever was thrown; `fallback` where it has none. */
export function messageOf(error: unknown, fallback = ''): string {
  return (error instanceof Error ? error.message : String(error ?? '')) || fallback;
}
