/*
 * Keeps the chosen colour mode and matches the page and the title bar to it. The mode comes from
 * storage and is painted as soon as the store is created. Each later choice, or change of the
 * system scheme, paints again.
 */
import { defineStore } from 'pinia';
import { ref } from 'vue';
import { paintTheme, storedTheme, systemScheme } from '#bridge/page/scheme';
import { THEME_KEY } from '#common/protocol/boot';
import { writeStoredText } from '../storage';

export type ThemeMode = 'system' | 'light' | 'dark';

export const useThemeStore = defineStore('theme', () => {
  const mode = ref(storedTheme() as ThemeMode);

  function apply() {
    const colors = paintTheme(mode.value)
      ? { color: '#1f2937', symbolColor: '#f9fafb' }
      : { color: '#ffffff', symbolColor: '#212529' };
    api.window.setTitleBarOverlay(colors);
  }

  function setMode(choice: ThemeMode) {
    mode.value = choice;
    writeStoredText(THEME_KEY, choice);
    apply();
  }

  apply();
  systemScheme.addEventListener('change', apply);

  return { mode, setMode };
});
