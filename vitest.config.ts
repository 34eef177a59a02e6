import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vitest/config';
import { watForVite } from './scripts/wat.mjs';

const plugins = () => [vue(), watForVite];

export default defineConfig({
  test: {
    globalSetup: 'scripts/testFolder.mjs',
    projects: [
      {
        plugins: plugins(),
        test: {
          name: 'unit',
          include: ['{common,main,bridge,renderer,desktop,cloud-standin,skills}/**/*.test.ts'],
          testTimeout: 20_000,
          expect: { poll: { timeout: 10_000 } }, // a loaded machine takes its time
        },
      },
      {
        plugins: plugins(),
        test: {
          name: 'window',
          include: ['e2e/**/*.test.ts'],
          testTimeout: 120_000,
          hookTimeout: 120_000,
          expect: { poll: { timeout: 30_000 } },
          maxWorkers: 4,
          sequence: { groupOrder: 1 }, // after the unit tests, when both run
        },
      },
    ],
  },
});
