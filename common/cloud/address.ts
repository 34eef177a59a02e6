import { DEFAULT_CONFIG, type RuntimeConfig } from '../installation/runtimeConfig';

/** Where the cloud's HTTP interface begins, for pages and back end alike. */
export function getCloudApiBase(config: Pick<RuntimeConfig, 'apiDomain'>): string {
  return `${config.apiDomain || DEFAULT_CONFIG.apiDomain}/api`;
}
