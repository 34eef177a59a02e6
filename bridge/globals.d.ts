import type { RuntimeConfig } from '../common/runtimeConfig.js';
import type { PageApi } from './api.js';
import type { PageDesktop } from './page/desktop.js';

declare global {
  /** The page API: every request to the back end, and the events that it pushes. */
  const api: PageApi;
  const runtimeConfig: Readonly<RuntimeConfig>;
  const desktop: PageDesktop;
}
