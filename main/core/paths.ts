// Rules about paths: which folder holds which, which folders must not hold the user's data, and which names files take.
import { parse, resolve, sep } from 'node:path';
import { applicationRoot } from './installation/application';

/** Tests the text as it stands, so that a drive root is recognised on every platform. */
export function isRootDir(dir: string): boolean {
  return !dir || /^[\\/]$/.test(dir) || /^[a-z]:[\\/]?$/i.test(dir) || /^\\\\[^\\]+\\[^\\]+\\?$/.test(dir);
}

function comparable(path: string): string {
  return resolve(path)
    .toLowerCase()
    .replace(/[\\/]+$/, '');
}

/** Whether `child` is `parent` or lies below it. Letter case is ignored on every platform. */
export function isPathUnder(child: string, parent: string): boolean {
  if (!parent) return false;
  const [inner, outer] = [comparable(child), comparable(parent)];
  return inner === outer || inner.startsWith(outer + sep);
}

const SYSTEM_FOLDERS = ['ProgramFiles', 'ProgramFiles(x86)', 'ProgramW6432', 'windir', 'SystemRoot'];

export function isUnsafeDataDir(dir: string): { unsafe: boolean; reason?: string } {
  const reason = refusalOf(dir);
  return reason ? { unsafe: true, reason } : { unsafe: false };
}

function refusalOf(dir: string): string | undefined {
  if (!dir?.trim()) return '路径为空';
  if (isRootDir(dir) || isRootDir(resolve(dir))) return '不能使用磁盘根目录作为数据目录';
  if (isPathUnder(dir, applicationRoot())) {
    return '该位置位于应用安装目录内，升级或卸载时数据会被清空，请选择其他位置';
  }
  const systemFolders = process.platform === 'win32' ? SYSTEM_FOLDERS.map((name) => process.env[name] ?? '') : [];
  if (systemFolders.some((folder) => isPathUnder(dir, folder))) {
    return '该位置位于系统保留目录内（如 Program Files、Windows），不适合作为数据目录';
  }
  return undefined;
}

const LINUX_NAME_BYTES = 255;
/** From "?" to "？", as it is also written in Chinese */
const TO_FULL_WIDTH = 0xfee0;

/** The name under which a file of another system is kept here: its own, unless this system does not take that. */
export function nameHere(name: string): string {
  if (process.platform === 'linux' && Buffer.byteLength(name) > LINUX_NAME_BYTES) {
    const { name: stem, ext } = parse(name);
    return [...stem].slice(0, 50).join('') + [...ext].slice(0, 10).join('');
  }
  if (process.platform !== 'win32') return name;
  return name
    .replace(/[<>:"|?*]/g, (sign) => String.fromCharCode(sign.charCodeAt(0) + TO_FULL_WIDTH))
    .replace(/\p{Cc}/gu, '_')
    .replace(/[. ]$/, '$&_')
    .replace(/^(con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i, '_$&');
}
