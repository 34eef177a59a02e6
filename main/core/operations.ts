import { withWindow } from '../../common/operations.js';
import { getDataDir, initDataDir, isDataDirActivated, isFirstLaunch, pickDataDir, setDataDir } from './dataDir.js';
import { abandonOldDataDir, checkMigration, deleteOldDir, skipMigration, startMigration } from './dataMigration.js';
import { getAllSettings, getSetting, setSetting } from './settings.js';

export const dataDirOperations = {
  get: getDataDir,
  isFirstLaunch,
  isActivated: isDataDirActivated,
  init: initDataDir,
  set: setDataDir,
  pick: withWindow(pickDataDir),
};

export const settingsOperations = {
  get: getSetting,
  set: setSetting,
  getAll: getAllSettings,
};

export const migrationOperations = {
  check: checkMigration,
  start: withWindow(startMigration),
  deleteOld: deleteOldDir,
  skip: skipMigration,
  abandon: abandonOldDataDir,
};
