/*
 * Turns what is pasted, dropped, picked in the file dialog or taken from the gallery into
 * attachments of a draft. Each way in builds sources and hands them to add, which reads them in
 * order and pushes the results until the draft is full or a read fails. The draft's adding count
 * covers the time of the reading. Limit, errors and notices reach the user through three texts
 * that clear themselves.
 */
import { ref } from 'vue';
import type { DocumentParseResult } from '#common/documents';
import { messageOf } from '#common/errors';
import { translateError } from '#shell/errorMessages';
import { choosePaths } from '#shell/files';
import { REFERENCE_EXTS } from '#shell/pictures/references';
import type { ChatDraft } from '../stores/drafts';
import {
  type AttachmentSource,
  DOC_EXTENSIONS,
  documentPath,
  droppedFile,
  imagePath,
  pastedImages,
} from './attachmentSources';

const MAX_ATTACHMENTS = 5;

const KINDS = {
  image: { name: '图片', title: '选择图片', filter: { name: 'Images', extensions: REFERENCE_EXTS }, from: imagePath },
  document: {
    name: '文档',
    title: '选择文档',
    filter: { name: 'Documents', extensions: DOC_EXTENSIONS },
    from: documentPath,
  },
};

/** A text that goes by itself, unless another has taken its place. */
function usePassingText(duration: number) {
  const text = ref('');
  const show = (shown: string) => {
    text.value = shown;
    setTimeout(() => {
      // Earlier timers keep running, so each clears the text only if it is still its own.
      if (text.value === shown) text.value = '';
    }, duration);
  };
  return [text, show] as const;
}

/** What goes with the next message: pictures and documents, pasted, dropped, or chosen. */
export function useAttachments(draft: () => ChatDraft) {
  const [limit, showLimit] = usePassingText(2000);
  const [error, showAttachmentError] = usePassingText(3000);
  const [notice, showAttachmentNotice] = usePassingText(6000);

  function canAddAttachment({ attachments }: ChatDraft): boolean {
    if (attachments.length < MAX_ATTACHMENTS) return true;
    showLimit(`最多添加 ${MAX_ATTACHMENTS} 个附件`);
    return false;
  }

  /** A document that gave no text is attached all the same: the model can then say so. */
  function resolveParsedDocumentText({ ok, text, error, parser, ext, warnings }: DocumentParseResult): string {
    if (warnings?.[0]) showAttachmentNotice(warnings[0]);
    if (ok) return text;
    const reason = error || '未知错误';
    showAttachmentError(`文档解析失败：${reason}`);
    return `[文档解析失败：${reason}（解析器=${parser || '未知'}, 扩展名=${ext || '未知'}）]`;
  }

  /** One after the other, to the conversation that was open at the beginning; another may be open by now. */
  async function add(sources: AttachmentSource[], target = draft()) {
    // A count and not a flag, because a second paste or drop can start while the first is still
    // being read.
    target.adding++;
    try {
      for (const { type, name, read } of sources) {
        if (!canAddAttachment(target)) return;
        // After a failure the handler returns nothing, so content is undefined and the remaining
        // sources are dropped. An empty string is still content and gets attached.
        const content = await read().catch((cause: Error) => {
          console.error(`[chat] ${name} cannot be attached:`, cause);
          showAttachmentError(`${KINDS[type].name}添加失败：${translateError(cause.message)}`);
        });
        // Asked again because another add may have taken the last place during the read: with 4
        // attached, two adds can both pass the first check, and the slower one stops here.
        if (content === undefined || !canAddAttachment(target)) return;
        const data = typeof content === 'string' ? content : resolveParsedDocumentText(content);
        target.attachments.push({ name, type, data });
      }
    } finally {
      target.adding--;
    }
  }

  function handlePaste(event: ClipboardEvent) {
    const images = pastedImages(event.clipboardData?.items ?? []);
    if (!images.length) return;
    // Only a paste with pictures is taken over; plain text still goes into the field.
    event.preventDefault();
    void add(images);
  }

  async function pickFile(kind: keyof typeof KINDS) {
    // Taken before the dialog opens, since the user may change conversations before choosing.
    const target = draft();
    const { title, filter, from } = KINDS[kind];
    const properties = ['openFile' as const, 'multiSelections' as const];
    const paths = await choosePaths({ title, filters: [filter], properties }).catch((error) =>
      showAttachmentError(`打开文件选择器失败：${messageOf(error)}`),
    );
    if (paths?.length) await add(paths.map(from), target);
  }

  return {
    limit,
    error,
    notice,
    handlePaste,
    // Files that cannot be attached give an empty list, so they vanish here without a message.
    handleDrop: (files: Iterable<File>) => add([...files].flatMap(droppedFile)),
    pickFile,
    addFromGallery: (paths: string[]) => add(paths.map(imagePath)),
  };
}
