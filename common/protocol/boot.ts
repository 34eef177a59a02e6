import type { RuntimeConfig } from '../installation/runtimeConfig';

/** What the server writes into the page's first script. */
export interface PageBoot {
  kind: 'window' | 'tab';
  /** Differs for every process of the back end. */
  instance: string;
  platform: string;
  runtimeConfig: RuntimeConfig;
  /** Secrets that the page asks for before it can show anything, where the storage was quick enough. */
  secrets: Record<string, string | null>;
}

/** Under this name the page hands chosen files to the desktop layer, which finds out their paths. */
export const HELD_FILES = 'trellisk.heldFiles';

/** The name of the login's token in the protected storage. */
export const LOGIN_SECRET = 'cloud_token';

/** Where the pages keep the user's colour scheme: "system", "light" or "dark". */
export const THEME_KEY = 'theme';

/** The code with which the server closes the connection of a page that another process had loaded. */
export const OTHER_INSTANCE = 4001;
