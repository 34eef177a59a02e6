import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vitest/config';
import { watForVite } from './scripts/wat.mjs';

export default defineConfig({
  plugins: [vue(), watForVite],
  test: {
    globalSetup: 'scripts/testFolder.mjs',
    projects: [
      {
        extends: true,
        test: {
          name: 'unit',
          include: ['{common,main,bridge,renderer,desktop,cloud-standin,skills}/**/*.test.ts'],
          testTimeout: 20_000,
          expect: { poll: { timeout: 10_000 } }, // a loaded machine takes its time
        },
      },
      {
        extends: true,
        test: {
          name: 'window',
          include: ['e2e/**/*.test.ts'],
          testTimeout: 120_000,
          hookTimeout: 120_000,
          expect: { poll: { timeout: 30_000 } },
          maxWorkers: 4,
        },
      },
    ],
  },
});
