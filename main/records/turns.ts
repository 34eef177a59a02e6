// Lets deletions end the chat turns that run in a conversation, without knowing how a turn works.

type CancelTurns = (conversationIds: string[]) => unknown;

let cancel: CancelTurns | undefined;

/** The chat turn hands in how its turns are cancelled; a promise is waited for until they have ended. */
export function provideTurnCancel(cancelTurns: CancelTurns): void {
  cancel = cancelTurns;
}

export async function cancelTurns(conversationIds: string[]): Promise<void> {
  await cancel?.(conversationIds);
}
