// The colour scheme: dark is a class on the root element. It is set before anything is painted.
import { THEME_KEY } from '#common/protocol/boot';

export const systemScheme = matchMedia('(prefers-color-scheme: dark)');

export function storedTheme(): string {
  return localStorage.getItem(THEME_KEY) || 'system';
}

/** Paints the page in a theme and answers whether that is dark. */
export function paintTheme(theme: string): boolean {
  const isDark = theme === 'dark' || (theme === 'system' && systemScheme.matches);
  document.documentElement.classList.toggle('dark', isDark);
  return isDark;
}
