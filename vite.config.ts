/*
 * Configures the Vite build of the pages, with Vue, Tailwind and two small plugins that add tags
 * to the HTML head.
 */
import { readFileSync } from 'node:fs';
import tailwindcss from '@tailwindcss/vite';
import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vite';

/**
 * Resolved against this config, not the working directory; a missing or malformed file stops Vite
 * from starting.
 */
const { appName } = JSON.parse(readFileSync(new URL('resources/config.json', import.meta.url), 'utf8'));

export default defineConfig({
  plugins: [
    vue(),
    tailwindcss(),
    {
      name: 'bridge-script-first',
      // Prepending puts this classic script ahead of the page's module scripts, which are
      // deferred.
      transformIndexHtml: () => [{ tag: 'script', attrs: { src: '/bridge.js' }, injectTo: 'head-prepend' }],
    },
    { name: 'title-of-the-brand', transformIndexHtml: () => [{ tag: 'title', children: appName, injectTo: 'head' }] },
  ],
  build: {
    outDir: '../build/pages',
    emptyOutDir: true,
    target: 'es2023',
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 2000,
    // What every start needs comes in one file: a dozen small ones cost more than their bytes.
    rolldownOptions: { output: { codeSplitting: { groups: [{ name: 'shell', tags: ['$initial'] }] } } },
  },
});
