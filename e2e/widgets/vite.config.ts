// Serves the widgets page: npx vite -c e2e/widgets/vite.config.ts
import { fileURLToPath } from 'node:url';
import tailwindcss from '@tailwindcss/vite';
import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vite';

export default defineConfig({
  root: fileURLToPath(new URL('.', import.meta.url)),
  plugins: [vue(), tailwindcss()],
  server: { host: '127.0.0.1' },
  cacheDir: fileURLToPath(new URL('../../node_modules/.vite-widgets', import.meta.url)),
});
