import type { RuntimeConfig } from './runtimeConfig.js';

/** What the server writes into the page's first script. */
export interface PageBoot {
  kind: 'window' | 'tab';
  platform: string;
  runtimeConfig: RuntimeConfig;
}
