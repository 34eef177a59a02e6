import { shallowReactive } from 'vue';
import { showToast } from '#shell/controls/overlays/toast';
import { readPicture } from '#shell/pictures/images';
import { useHandoffStore } from '#shell/stores/handoff';
import type { ToolLimits } from '../painting/heldSize';
import type { Source } from '../painting/scene';
import { inWorker, mapSeveral } from '../painting/work';

export interface Picture extends Source {
  /** A file that was chosen twice is two pictures. */
  id: number;
  name: string;
  /** Of the chosen file, as is its size */
  ext: string;
  fileSize: number;
  /** A small data URL for rows and cards */
  thumbnail: string;
}

let lastId = 0;

async function loadPicture(path: string, limits: ToolLimits): Promise<Picture | undefined> {
  try {
    const { source, ...file } = await readPicture(path, limits.maxSize);
    return { id: ++lastId, ...file, ...(await inWorker('load', source, file.ext === 'png', limits)) };
  } catch (error) {
    console.error('[image-source] failed to load', path, error);
    return undefined;
  }
}

/** The pictures of one visit to a tool, beginning with those that were handed over. A `single` one is replaced by the next. */
export function usePictureList(limits: ToolLimits, { single = false } = {}) {
  const list = shallowReactive({
    single,
    /** Replaced, never changed: whoever holds it has the list as it was. */
    pictures: [] as readonly Picture[],
    /** Of the choices that are still loading */
    chosen: 0,
    tried: 0,
    add,
    remove,
    move,
  });
  let latest = 0;

  async function add(chosen: string[]) {
    const paths = single ? chosen.slice(0, 1) : chosen;
    const request = ++latest;
    list.chosen += paths.length;
    const tried = await mapSeveral(paths, (path) => loadPicture(path, limits).finally(() => list.tried++));
    list.chosen -= paths.length;
    list.tried -= paths.length;
    const loaded = tried.filter((picture) => picture !== undefined);
    if (!single) list.pictures = [...list.pictures, ...loaded];
    else if (loaded.length && request === latest) list.pictures = loaded;
  }

  function remove(index: number) {
    list.pictures = list.pictures.toSpliced(index, 1);
  }

  function move(from: number, to: number) {
    const moved = list.pictures[from];
    if (moved && list.pictures[to]) list.pictures = list.pictures.toSpliced(from, 1).toSpliced(to, 0, moved);
  }

  const handed = useHandoffStore().consume('imageToolkit')?.paths;
  if (handed?.length) void add(handed);
  else showToast('未传入图片，请重新选择', { kind: 'info' });

  return list;
}

export type PictureList = ReturnType<typeof usePictureList>;
