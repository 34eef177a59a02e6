import { withWindow } from '../../common/operations.js';
import { getDataDir, initDataDir, isDataDirActivated, isFirstLaunch, pickDataDir, setDataDir } from './dataDir.js';

export const dataDirOperations = {
  get: getDataDir,
  isFirstLaunch,
  isActivated: isDataDirActivated,
  init: initDataDir,
  set: setDataDir,
  pick: withWindow(pickDataDir),
};
