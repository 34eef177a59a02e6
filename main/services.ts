// The services behind the pages: what they offer, and the order in which they start and end. Loaded while the browser
// starts, so that the window need not wait for them.
import { setTimeout as pause } from 'node:timers/promises';
import { connectTurns } from './agent/lifecycle.js';
import { prepareSkillsSoon } from './agent/promptSkills.js';
import { closeDatabaseForGood, getDatabase } from './core/database.js';
import { isFirstLaunch } from './core/dataDir.js';
import { pauseBackgroundWork } from './core/gate.js';
import { backfillAtStart } from './gallery/archive.js';

export { getWindowCloseBehavior } from './core/closeBehavior.js';
export { installAtQuit, scheduleFirstUpdateCheck } from './core/updates.js';
export { serveRelay } from './files/relay.js';
export { serveStoredFile } from './files/storedFile.js';
export { operations } from './operations.js';

/** What must stand before a page may ask; it can be tried again after a failure. */
export async function startServices() {
  isFirstLaunch(); // the answer describes the state before this start makes anything
  getDatabase();
  backfillAtStart();
  if (!isFirstLaunch()) prepareSkillsSoon(); // at first the user may still choose another directory
}

/** Work that has not come to rest by then must not keep the application from ending. */
const RESTS_WITHIN_MS = 10_000;

/** What has to end in order, before this process may go. */
export async function stopServices() {
  await Promise.race([pauseBackgroundWork(), pause(RESTS_WITHIN_MS)]);
  closeDatabaseForGood();
}

connectTurns();
