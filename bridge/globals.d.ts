import type { RuntimeConfig } from '#common/installation/runtimeConfig';
import type { PageApi } from './api';
import type { PageDesktop } from './page/desktop';

declare global {
  /** The page API: every request to the back end, and the events that it pushes. */
  const api: PageApi;
  const runtimeConfig: Readonly<RuntimeConfig>;
  const desktop: PageDesktop;
}
