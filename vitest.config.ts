import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vitest/config';
import { watForVite } from './scripts/wat.mjs';

const plugins = () => [vue(), watForVite];

/** Limits only end what waits in vain: a loaded machine takes its time, and how long something takes is for bench/. */
const limits = (testTimeout: number) => ({
  testTimeout,
  hookTimeout: testTimeout,
  expect: { poll: { timeout: 120_000 } },
});

export default defineConfig({
  test: {
    globalSetup: 'scripts/testFolder.mjs',
    projects: [
      {
        plugins: plugins(),
        test: {
          name: 'unit',
          include: ['{common,main,bridge,renderer,desktop,cloud-standin,skills}/**/*.test.ts'],
          ...limits(180_000),
        },
      },
      {
        plugins: plugins(),
        test: {
          name: 'window',
          include: ['e2e/**/*.test.ts'],
          ...limits(1_200_000),
        },
      },
    ],
  },
});
