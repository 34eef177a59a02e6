// Which pictures of a conversation an order for a new picture may use as references.
import type { Message } from '#common/records/conversation';
import { getMessagesWithAttachments } from '#main/records/messages';
import { isImageAttachment } from '../context/history';

const RECENT_IMAGES = 12;
const AUTOMATIC_IMAGES = 4;
const MAX_REFERENCE_IMAGES = 10;
const REFERS_TO_IMAGE =
  /这张|这幅|这图|图片|照片|参考|基于|根据|保持|改成|修改|编辑|image|photo|picture|reference|based on|edit|modify|用.*图/;

export interface ImageAttachmentRef {
  id: string;
  name: string;
  /** The image's data URL. */
  data: string;
  messageId: string;
}

type WithAttachments = Pick<Message, 'id' | 'attachments'>;

/** The newest pictures of a conversation, read as far back as it takes. */
export function readRecentImages(conversationId: string): ImageAttachmentRef[] {
  let messages: WithAttachments[] = [];
  for (;;) {
    const page = getMessagesWithAttachments(conversationId, RECENT_IMAGES, messages.length);
    messages = [...page, ...messages];
    const images = collectImageAttachmentRefs(messages);
    if (images.length === RECENT_IMAGES || page.length < RECENT_IMAGES) return images;
  }
}

/** The pictures attached to messages, newest first. */
export function collectImageAttachmentRefs(messages: WithAttachments[], limit = RECENT_IMAGES): ImageAttachmentRef[] {
  const found = new Map<string, ImageAttachmentRef>();
  for (const { id: messageId, attachments } of messages.toReversed()) {
    for (const [position, attachment] of [...attachments.entries()].reverse()) {
      if (!isImageAttachment(attachment)) continue;
      const id = attachment.id || `${messageId}:${position}`;
      const name = attachment.name || `image-${position + 1}`;
      if (!found.has(id)) found.set(id, { id, name, data: attachment.data, messageId });
      if (found.size === limit) return [...found.values()];
    }
  }
  return [...found.values()];
}

/** The data URLs that one order takes along. `currentTurnRefs` are the pictures of the message that is answered. */
export function resolveImageGenRefImages(
  args: Record<string, unknown>,
  refs: ImageAttachmentRef[],
  currentTurnRefs: ImageAttachmentRef[],
  userText: string,
): string[] {
  const direct = Array.isArray(args.ref_images)
    ? args.ref_images.filter((image) => typeof image === 'string' && image.startsWith('data:image/'))
    : [];
  const named = normalizeStringList(args.ref_image_ids).flatMap((wanted) => {
    const ref = refs.find(({ id }) => id === wanted) ?? refs.findLast(({ name }) => name === wanted);
    return ref ? [ref.data] : [];
  });
  const chosen = [...direct, ...named];
  if (!chosen.length) {
    const candidates = currentTurnRefs.length || !shouldAutoInjectRecentImages(args, userText) ? currentTurnRefs : refs;
    chosen.push(...candidates.slice(0, AUTOMATIC_IMAGES).map(({ data }) => data));
  }
  return [...new Set(chosen)].slice(0, MAX_REFERENCE_IMAGES);
}

/** A list of texts, also when a model writes it as one text with commas. */
function normalizeStringList(value: unknown): string[] {
  const list = typeof value === 'string' ? value.split(',') : Array.isArray(value) ? value : [];
  return list.map((entry) => String(entry ?? '').trim()).filter(Boolean);
}

/** Whether the user's words or the order's own speak of a picture that is already there. */
function shouldAutoInjectRecentImages(args: Record<string, unknown>, userText: string): boolean {
  return REFERS_TO_IMAGE.test(`${userText}\n${args.prompt ?? ''}`.toLowerCase());
}
