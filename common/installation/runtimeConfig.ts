/** What tells one branded build from another. `config.json` holds every field but `iconDataUrl`. */
export interface RuntimeConfig {
  buildId: string;
  appName: string;
  appId: string;
  appVersion: string;
  /** Origin of the cloud service, without a closing "/". */
  apiDomain: string;
  domain: string;
  updateUrl: string;
  buildMode: 'normal' | 'oem';
  /** Reseller's project key, empty when there is none. */
  oemProjectKey: string;
  builtAt: string;
  /** Base address of the image relay that the service type `duomi` talks to, in builds that know one. */
  duomiApiBase?: string;
  /** The shipped icon, empty when there is none. */
  iconDataUrl: string;
  /** Base address of the first skill market. A build without a market's address does not ask it. */
  skillMarketApi?: string;
  /** Search page and download host of the second. */
  skillMarketPage?: string;
  skillMarketHost?: string;
}

/** Where the stand-in cloud listens unless it is told otherwise. */
const DEVELOPMENT_CLOUD = 'http://127.0.0.1:8790';

export const DEFAULT_CONFIG: RuntimeConfig = {
  buildId: 'dev',
  appName: 'Trellisk',
  appId: 'com.trellisk.app',
  appVersion: '',
  ...cloudAddresses(DEVELOPMENT_CLOUD),
  buildMode: 'normal',
  oemProjectKey: '',
  builtAt: '',
  iconDataUrl: '',
};

/** The fields that follow from the address of a cloud service. */
export function cloudAddresses(address: string): Pick<RuntimeConfig, 'apiDomain' | 'domain' | 'updateUrl'> {
  const origin = address.replace(/\/+$/, '');
  return { apiDomain: origin, domain: origin, updateUrl: `${origin}/updates/` };
}
