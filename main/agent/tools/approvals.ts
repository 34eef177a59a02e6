// Which tool calls need the user's consent, and the wait for it.
import { randomUUID } from 'node:crypto';
import type { ToolApprovalRequest } from '#common/chat';
import type { AskingWindow } from '#common/protocol/operations';
import { pushToAllWindows } from '#main/core/windows';
import { isDestructiveTool } from './coreTools';

const APPROVAL_TIMEOUT_MS = 30 * 60_000;

export function needsApproval(mode: string, name: string, args: Record<string, unknown>): boolean {
  if (mode === 'off') return false;
  return mode === 'all' || isDestructiveTool(name, args);
}

interface PendingApproval {
  request: ToolApprovalRequest;
  answer(approved: boolean): void;
}

const pendingApprovals = new Map<string, PendingApproval>();

/**
 * Asks in every window, now or once there is one, and waits for the first answer. Refused when the turn ends and when
 * nobody answers; it never fails.
 */
export function requestToolApproval(
  asked: Omit<ToolApprovalRequest, 'request_id'>,
  signal: AbortSignal,
): Promise<boolean> {
  if (signal.aborted) return Promise.resolve(false);
  const request = { request_id: randomUUID(), ...asked };
  return new Promise((resolve) => {
    const refuse = () => answer(false);
    const timer = setTimeout(refuse, APPROVAL_TIMEOUT_MS).unref();
    signal.addEventListener('abort', refuse, { once: true });
    const answer = (approved: boolean) => {
      pendingApprovals.delete(request.request_id);
      clearTimeout(timer);
      signal.removeEventListener('abort', refuse);
      pushToAllWindows('chat:toolApprovalEnded', request.request_id);
      resolve(approved);
    };
    pendingApprovals.set(request.request_id, { request, answer });
    pushToAllWindows('chat:toolApproval', request);
  });
}

/** For a page that has just been loaded. By pushes, so that no question arrives after the news of its end. */
export function repeatToolApprovals(window: AskingWindow): void {
  for (const { request } of pendingApprovals.values()) window.push('chat:toolApproval', request);
}

/** The user's answer. False when nothing waits for it any more. */
export function respondToolApproval(requestId: string, approved: boolean): boolean {
  const pending = pendingApprovals.get(requestId);
  pending?.answer(approved === true);
  return pending !== undefined;
}
