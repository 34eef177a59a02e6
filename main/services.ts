// The services behind the pages: what they offer, and the order in which they start and end. Loaded while the browser
// starts, so that the window need not wait for them.
import { setTimeout as pause } from 'node:timers/promises';
import { connectTurns } from './agent/lifecycle';
import { prepareSkillsSoon } from './agent/prompt-skills/promptSkills';
import { lookForDueBackups } from './backup/autoBackup';
import { undoInterruptedRestore } from './backup/restore/swap';
import { runStartupTasks } from './backup/startup';
import { onSignIn } from './cloud/cloudLogin';
import { pauseBackgroundWork } from './core/gate';
import { isFirstLaunch } from './core/installation/dataDir';
import { closeDatabaseForGood, getDatabase, provideSeeders } from './core/store/database';
import { backfillAtStart } from './gallery/archive';
import { cleanupStaleGenerations } from './image/generations';
import { emptyInlineResults } from './image/inlineResults';
import { resumePictures } from './image/resumePictures';
import { startKnowledge } from './knowledge/lifecycle';
import { resumeCutOuts } from './matting/segment';
import { endInterruptedTasks } from './matting/tasks';
import { runSeeders } from './seeders';
import { connectVideoSaves, startVideoSaves } from './video/autoSave';
import { followUnfinishedVideos } from './video/unfinished';

export { backUpWhenDue } from './backup/autoBackup';
export { trustSystemCertificates } from './core/certificates';
export { getDataDir } from './core/installation/dataDir';
export { getWindowCloseBehavior } from './core/store/closeBehavior';
export { setDatabaseAside, tellsOfDamage } from './core/store/database';
export { serveRelay } from './files/relay';
export { serveStoredFile } from './files/storedFile';
export { operations } from './operations';
export { installAtQuit } from './updates/updates';

/** What must stand before a page may ask; it can be tried again after a failure. */
export async function startServices() {
  await undoInterruptedRestore();
  isFirstLaunch(); // the answer describes the state before this start makes anything
  getDatabase();
  backfillAtStart();
  cleanupStaleGenerations();
  endInterruptedTasks();
  await emptyInlineResults();
  resumePictures();
  void runStartupTasks();
  lookForDueBackups();
  startVideoSaves();
  void startKnowledge();
  if (!isFirstLaunch()) prepareSkillsSoon(); // at first the user may still choose another directory
}

/** Work that has not come to rest by then must not keep the application from ending. */
const RESTS_WITHIN_MS = 10_000;

/** What has to end in order, before this process may go. */
export async function stopServices() {
  await Promise.race([pauseBackgroundWork(), pause(RESTS_WITHIN_MS)]);
  closeDatabaseForGood();
}

provideSeeders(runSeeders);
connectVideoSaves();
followUnfinishedVideos();
connectTurns();
onSignIn((accountId) => {
  resumePictures(accountId);
  resumeCutOuts(accountId);
});
