// The files of a canvas node are named after the node and after what each holds: a picture, cut-out, video or frame.
import { fileNameOf } from './paths';

/** `content` is the id of what the file holds. */
export const nodeFileName = (nodeId: string, content: string) => `${nodeId}_${content}`;

/** The id of the node whose file it is */
export const makerOf = (path: string) => /^[^_.]+/.exec(fileNameOf(path))?.[0] ?? '';

/** Also while the file is being written, when its name has two endings more */
export const contentOf = (path: string) => /_(.+?)\.[^.]+(\.[^.]+\.tmp)?$/.exec(fileNameOf(path))?.[1] ?? '';
