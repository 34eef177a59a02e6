// Where attachments come from, and how each becomes what the model receives: a small picture, or text.

import type { ChatAttachment } from '#common/chat';
import { BINARY_DOCUMENTS, type DocumentParseResult, isBinaryDocument } from '#common/documents';
import { extensionOf, fileNameOf } from '#common/paths';
import { decodeText } from '#common/textEncoding';
import { toDataUri } from '#shell/pictures/images';
import { REFERENCE_EXTS, readReference, reduceReference } from '#shell/pictures/references';

export const DOC_EXTENSIONS: string[] = ['txt', 'md', 'csv', 'json', ...BINARY_DOCUMENTS];

/** A file that is read when its turn comes. */
export interface AttachmentSource {
  type: ChatAttachment['type'];
  name: string;
  /** The picture, or the text or what became of it. */
  read(): Promise<string | DocumentParseResult>;
}

function imageBlob(blob: Blob, name: string): AttachmentSource {
  return { type: 'image', name, read: async () => reduceReference(await toDataUri(blob)) };
}

export function imagePath(path: string): AttachmentSource {
  return { type: 'image', name: fileNameOf(path) || 'image', read: () => readReference(path) };
}

export function documentPath(path: string): AttachmentSource {
  return { type: 'document', name: fileNameOf(path) || 'file', read: () => api.chat.invoke('readDocument', path) };
}

function documentFile(file: File): AttachmentSource {
  const read = async () => {
    const buffer = new Uint8Array(await file.arrayBuffer());
    if (!isBinaryDocument(file.name)) return decodeText(buffer);
    return api.chat.invoke('parseDocumentBuffer', { buffer, ext: extensionOf(file.name) });
  };
  return { type: 'document', name: file.name, read };
}

/** Nothing for a file that cannot be attached. */
export function droppedFile(file: File): AttachmentSource[] {
  const extension = extensionOf(file.name);
  if (file.type.startsWith('image/') || REFERENCE_EXTS.includes(extension)) return [imageBlob(file, file.name)];
  return DOC_EXTENSIONS.includes(extension) ? [documentFile(file)] : [];
}

/** The pictures of a paste. Their files can be taken only while it is handled. */
export function pastedImages(items: Iterable<DataTransferItem>): AttachmentSource[] {
  return [...items].flatMap((item) => {
    const file = item.type.startsWith('image/') ? item.getAsFile() : null;
    return file ? [imageBlob(file, `paste.${item.type.slice('image/'.length) || 'png'}`)] : [];
  });
}
