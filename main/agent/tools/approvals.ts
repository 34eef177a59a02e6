// Which tool calls need the user's consent, and the wait for it.
import { randomUUID } from 'node:crypto';
import type { AskingWindow } from '#common/protocol/operations';
import type { FileWritePreview } from '#common/tools';
import { isDestructiveTool } from './coreTools';

const APPROVAL_TIMEOUT_MS = 30 * 60_000;

export function needsApproval(mode: string, name: string, args: Record<string, unknown>): boolean {
  if (mode === 'off') return false;
  return mode === 'all' || isDestructiveTool(name, args);
}

const pendingApprovals = new Map<string, (approved: boolean) => void>();

/**
 * Asks the page and waits. Refused when there is nobody to ask, when the page goes, when the turn ends and when nobody
 * answers; it never fails.
 */
export function requestToolApproval(
  window: AskingWindow | null,
  conversationId: string,
  tool: string,
  args: Record<string, unknown>,
  preview: FileWritePreview | undefined,
  signal: AbortSignal,
): Promise<boolean> {
  if (!window || window.isClosed() || signal.aborted) return Promise.resolve(false);
  const id = randomUUID();
  return new Promise((resolve) => {
    const refuse = () => answer(false);
    const timer = setTimeout(refuse, APPROVAL_TIMEOUT_MS).unref();
    const stopListening = window.whenPageLeaves(refuse);
    signal.addEventListener('abort', refuse, { once: true });
    const answer = (approved: boolean) => {
      pendingApprovals.delete(id);
      clearTimeout(timer);
      stopListening();
      signal.removeEventListener('abort', refuse);
      resolve(approved);
    };
    pendingApprovals.set(id, answer);
    window.push('chat:toolApproval', {
      request_id: id,
      conversation_id: conversationId,
      tool,
      args,
      ...(preview && { preview }),
    });
  });
}

/** The user's answer. False when nothing waits for it any more. */
export function respondToolApproval(requestId: string, approved: boolean): boolean {
  const answer = pendingApprovals.get(requestId);
  answer?.(approved === true);
  return answer !== undefined;
}
