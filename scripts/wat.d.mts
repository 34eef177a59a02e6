export const watForVite: import('vite').Plugin;
