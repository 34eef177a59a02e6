import { applicationVersion } from '#main/core/application';
import { checkUpdate, installDownloadedUpdate, startUpdateDownload } from './updates';

export const updaterOperations = {
  check: checkUpdate,
  download: startUpdateDownload,
  install: installDownloadedUpdate,
  getVersion: applicationVersion,
};
