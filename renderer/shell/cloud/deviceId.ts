import { readStored, writeStored } from '../storage';

const FALLBACK_KEY = 'cloud_device_id';

let deviceId: Promise<string> | undefined;

/** The installation's id, or one of the pages' own where the back end gives none. */
export function getDeviceId(): Promise<string> {
  deviceId ??= api.cloud.getDeviceId().then((id) => id || fallbackId(), fallbackId);
  return deviceId;
}

function fallbackId(): string {
  const stored = readStored(FALLBACK_KEY);
  if (typeof stored === 'string' && stored) return stored;
  const made = crypto.randomUUID().replaceAll('-', '');
  writeStored(FALLBACK_KEY, made);
  return made;
}
