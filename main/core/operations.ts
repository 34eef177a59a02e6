import { withWindow } from '#common/protocol/operations';
import {
  getDataDir,
  initDataDir,
  isDataDirActivated,
  isFirstLaunch,
  pickDataDir,
  setDataDir,
} from './installation/dataDir';
import {
  abandonOldDataDir,
  checkMigration,
  deleteOldDir,
  skipMigration,
  startMigration,
} from './migration/dataMigration';
import { keepStandIn, missingData } from './store/database';
import { getAllSettings, getSetting, setSetting } from './store/settings';

export const dataDirOperations = {
  get: getDataDir,
  isFirstLaunch,
  isActivated: isDataDirActivated,
  missing: missingData,
  keepStandIn,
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
