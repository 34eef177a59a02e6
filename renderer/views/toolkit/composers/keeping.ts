// What of a person must stay as it is, when their clothes or their pose change.

export interface KeepItem<Flag extends string = string> {
  flag: Flag;
  label: string;
  /** What the prompt says while the flag is on */
  phrase: string;
}

export type KeepFlags<Items extends readonly KeepItem[]> = Record<Items[number]['flag'], boolean>;

export function keepAll<Flag extends string>(items: readonly KeepItem<Flag>[]) {
  return Object.fromEntries(items.map(({ flag }) => [flag, true])) as Record<Flag, boolean>;
}

/** One sentence in the order of the items, or none */
export function keepSentences<Flag extends string>(items: readonly KeepItem<Flag>[], flags: Record<Flag, boolean>) {
  const phrases = items.filter(({ flag }) => flags[flag]).map(({ phrase }) => phrase);
  return phrases.length ? [`要求：${phrases.join('；')}。`] : [];
}
