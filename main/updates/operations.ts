import { applicationVersion } from '#main/core/installation/application';
import { checkUpdate, installDownloadedUpdate, scheduleFirstCheck, startUpdateDownload } from './updates';

export const updaterOperations = {
  scheduleFirstCheck,
  check: checkUpdate,
  download: startUpdateDownload,
  install: installDownloadedUpdate,
  getVersion: applicationVersion,
};

/** Of a program that was started from its sources: no release is newer than these. */
export const sourceUpdaterOperations: typeof updaterOperations = {
  ...updaterOperations,
  scheduleFirstCheck: () => {},
  check: async () => ({}),
};
