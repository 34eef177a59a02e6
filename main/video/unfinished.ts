// Asks the cloud about the videos that no page asks about: it keeps a finished one for a day only.
import type { CloudVideoTask } from '#common/cloud/video';
import { parseRecord } from '#common/loose';
import { cloudUrl, fetchWithCloudAuth, getCloudToken, loginSignal } from '#main/cloud/cloudLogin';
import { writeBehindGate } from '#main/core/gate';
import { hasOpenWindow } from '#main/core/windows';
import { selectFailedSaveIds, selectUnfinishedIds } from './records';
import { syncCloudTask } from './sync';

const INTERVAL_MS = 5 * 60_000;
const LIMIT_MS = 60_000;

/** By task, the last login that the cloud knew no such task of. It may be another account's, so the next one asks again. */
const unknownTo = new Map<string, AbortSignal>();

/** The address of a failed save may have run out. The cloud then signs it anew, on whatever page the user is. */
const selectIds = () => [...selectFailedSaveIds(), ...(hasOpenWindow() ? [] : selectUnfinishedIds())];

async function askCloud() {
  const [token, login] = [getCloudToken(), loginSignal()];
  if (!token) return;
  for (const id of await writeBehindGate(selectIds)) {
    if (login.aborted) return;
    if (unknownTo.get(id) === login) continue;
    await refresh(id, token, login).catch((error) => {
      if (!login.aborted) console.warn('[VideoGen] A task could not be refreshed:', id, error);
    });
  }
}

async function refresh(id: string, token: string, login: AbortSignal) {
  const url = cloudUrl(`/client/videos/tasks/${encodeURIComponent(id)}/refresh`);
  const options = { method: 'POST', timeoutMs: LIMIT_MS, signal: login };
  const response = await fetchWithCloudAuth(url, options, undefined, token);
  if (response.status === 404) unknownTo.set(id, login);
  const answer = parseRecord(await response.text());
  if (!response.ok || !answer?.task) return;
  // The day for saving a video counts from when it was first seen finished, as with the pages' reports.
  const task = { ...(answer.task as CloudVideoTask), completed_at: undefined };
  await writeBehindGate(() => syncCloudTask({ task }));
}

/** Called once at start */
export function followUnfinishedVideos(): void {
  setInterval(() => void askCloud(), INTERVAL_MS).unref();
}
