// What the sharing of a creation proposes.

const TITLE_LENGTH = 30;

export function defaultTitleOf(prompt: string) {
  if (prompt.length <= TITLE_LENGTH) return prompt;
  return `${prompt.slice(0, TITLE_LENGTH).replace(/[\ud800-\udbff]$/, '')}...`; // never half of an emoji
}

export function guessLang(prompt: string): 'cn' | 'en' {
  const letters = prompt.match(/[a-z]/gi)?.length ?? 0;
  return letters > prompt.length / 2 ? 'en' : 'cn';
}
