import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { DEFAULT_CONFIG, type RuntimeConfig } from '#common/installation/runtimeConfig';
import { readEnvironment } from './environment';
import { getRuntimeConfig } from './runtimeConfig';

/** How folders for the user's data are made: other users of the machine have no business there. */
export const PRIVATE_FOLDER = { recursive: true, mode: 0o700 } as const;

/** The folder of this installation: its settings files and, until the user chooses another place, its data. */
export function getUserDataDir(): string {
  const named = readEnvironment('TRELLISK_USER_DATA');
  return named ? resolve(named) : join(platformDataFolder(), userDataFolderName(getRuntimeConfig()));
}

/** The desktop layer's own folder: browser profile, lock, protected secrets and logs are no data of the user. */
export function getDesktopDir(): string {
  return `${getUserDataDir()}-desktop`;
}

/** Every brand keeps its data apart from the others on the same machine. */
export function userDataFolderName({ buildMode, oemProjectKey, appId }: RuntimeConfig): string {
  const key =
    buildMode === 'oem'
      ? String(oemProjectKey ?? '')
          .replace(/[^a-z0-9-]/g, '')
          .slice(0, 64)
      : '';
  if (key) return `trellisk-oem-${key}`;
  const hasOwnId = appId !== DEFAULT_CONFIG.appId && /^[a-z\d][\w.-]*$/i.test(appId ?? '');
  return hasOwnId ? appId : 'trellisk';
}

function platformDataFolder(): string {
  if (process.platform === 'win32') return process.env.APPDATA || join(homedir(), 'AppData', 'Roaming');
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
}
