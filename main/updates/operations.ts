import { applicationVersion } from '#main/core/installation/application';
import { checkUpdate, installDownloadedUpdate, startUpdateDownload } from './updates';

export const updaterOperations = {
  check: checkUpdate,
  download: startUpdateDownload,
  install: installDownloadedUpdate,
  getVersion: applicationVersion,
};
