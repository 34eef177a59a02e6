// Which conversation has a running turn, and which turns were cancelled and why. Nothing of it is stored.
import type { ChatStreamEvent, RunningChatTurn } from '#common/chat';
import type { AskingWindow } from '#common/protocol/operations';
import { saidSoFar } from '#common/thoughts';
import { endBackgroundPrograms } from '#main/core/processes';
import { pushToAllWindows } from '#main/core/windows';
import { workspacePath } from '#main/records/conversations';

/** How long a finished turn is still known as cancelled, for the pictures it ordered. */
const CANCELED_REQUEST_TTL_MS = 10 * 60_000;

type CancelReason = 'user' | 'replaced';

export interface RunningTurn extends RunningChatTurn {
  handle: AbortController;
}

const activeControllers = new Map<string, RunningTurn>();
const canceledRequests = new Map<string, { reason: CancelReason; expiry: NodeJS.Timeout }>();
/** Turns that have not ended yet, cancelled and replaced ones included, each until its last tool has ended too. */
const unfinished = new Map<Promise<void>, string>();

/** Takes the conversation over: a turn that still runs there ends as replaced. */
export function registerTurn(turn: RunningTurn): void {
  const earlier = activeControllers.get(turn.conversationId);
  activeControllers.set(turn.conversationId, turn);
  if (!earlier) return;
  markChatRequestCanceled(earlier.requestId, 'replaced');
  earlier.handle.abort();
}

/** Leaves the entry alone when a newer turn holds it. */
export function unregisterTurn(turn: RunningTurn): void {
  if (activeControllers.get(turn.conversationId) === turn) activeControllers.delete(turn.conversationId);
}

/** Notes work that deletions and the quit steps wait for. */
export function trackTurnWork(conversationId: string, work: Promise<unknown>): void {
  const ended = work.then(
    () => {},
    () => {},
  );
  unfinished.set(ended, conversationId);
  ended.then(() => unfinished.delete(ended));
}

/** Stands for whatever windows are open. What they are told of the turn is noted for a page that comes later. */
export function windowsOf({ told }: RunningTurn): Pick<AskingWindow, 'push'> {
  return {
    push(event, payload) {
      if (event === 'chat:stream') note(told, payload as ChatStreamEvent);
      pushToAllWindows(event, payload);
    },
  };
}

/** A reply arrives in thousands of pieces. */
function note(told: ChatStreamEvent[], event: ChatStreamEvent): void {
  const last = told.at(-1);
  if (event.type !== 'content' || last?.type !== 'content') told.push(event);
  else told[told.length - 1] = { ...last, content: last.content + event.content };
}

/** What the model was just saying, beyond its thoughts. What it said before tool calls is stored with them. */
export function unfinishedReply({ told }: RunningTurn): string {
  const last = told.findLast(({ type }) => type !== 'done');
  return last?.type === 'content' && saidSoFar(last.content).trim() ? last.content : '';
}

export function getRunningTurns(): RunningChatTurn[] {
  const turns = [...activeControllers.values()];
  return turns.map(({ conversationId, requestId, told }) => ({ conversationId, requestId, told }));
}

export function isChatActive(conversationId: string): boolean {
  return activeControllers.has(conversationId);
}

/** Ends the running turn, unless the given request id shows that an earlier one was meant. */
export function cancelChat(conversationId: string, requestId?: string | null): boolean {
  const turn = activeControllers.get(conversationId);
  if (!turn || (requestId && requestId !== turn.requestId)) return false;
  markChatRequestCanceled(turn.requestId);
  activeControllers.delete(conversationId);
  turn.handle.abort();
  return true;
}

/** Cancels the turns of these conversations, or all, and waits until they and their tools have ended, programs in the background too. */
export async function cancelTurnsAndWait(conversationIds?: string[]): Promise<void> {
  const isConcerned = (id: string) => !conversationIds || conversationIds.includes(id);
  for (;;) {
    for (const id of [...activeControllers.keys()].filter(isConcerned)) cancelChat(id);
    const ending = [...unfinished].filter(([, id]) => isConcerned(id)).map(([ended]) => ended);
    if (!ending.length) return endBackgroundPrograms(conversationIds?.map((id) => workspacePath(id)));
    await Promise.all(ending); // meanwhile a newer message may have started another turn
  }
}

function markChatRequestCanceled(requestId: string, reason: CancelReason = 'user'): void {
  if (!requestId) return;
  forgetChatCancel(requestId);
  const expiry = setTimeout(() => canceledRequests.delete(requestId), CANCELED_REQUEST_TTL_MS).unref();
  canceledRequests.set(requestId, { reason, expiry });
}

/** A turn that starts under an id used before begins with a clean slate. */
export function forgetChatCancel(requestId: string): void {
  clearTimeout(canceledRequests.get(requestId)?.expiry);
  canceledRequests.delete(requestId);
}

/** For a page that has just been loaded */
export function getCanceledRequests(): string[] {
  return [...canceledRequests.keys()];
}

export function isChatRequestCanceled(requestId: string): boolean {
  return canceledRequests.has(requestId);
}

export function cancelReasonOf(requestId: string): CancelReason | undefined {
  return canceledRequests.get(requestId)?.reason;
}
