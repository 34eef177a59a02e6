// What lies above the picture, and how it is written down and brought back.
import { Ellipse, FabricImage, FabricObject, type Group, IText, Path, Rect, util } from 'fabric';

const LAYER_ROLES = ['draw', 'text', 'sticker'] as const;
const MASK_ROLES = ['mask', 'mask-erase', 'mask-shape', 'mask-shape-erase'] as const;

export type MaskRole = (typeof MASK_ROLES)[number];
export type Role = (typeof LAYER_ROLES)[number] | MaskRole | 'crop-rect' | 'mask-shape-preview';

interface ObjectData {
  readonly role: Role;
  /** The rectangle over the whole canvas that an inversion of the mask has added */
  readonly invertFull?: boolean;
}

declare module 'fabric' {
  interface FabricObject {
    data?: ObjectData;
  }
}

const hasRoleOf = (roles: readonly Role[]) => (object: Pick<FabricObject, 'data'>) =>
  roles.some((role) => role === object.data?.role);

/** The user's own strokes, texts and stickers: all that an export shows above the picture */
export const isLayer = hasRoleOf(LAYER_ROLES);
export const isMask = hasRoleOf(MASK_ROLES);
/** The others belong to a tool, and come and go with it. */
export const isLasting = hasRoleOf([...LAYER_ROLES, ...MASK_ROLES]);

/** The library puts every origin at the centre. */
export const TOP_LEFT = { originX: 'left', originY: 'top' } as const;

export interface ObjectRecord {
  type: string;
  data?: ObjectData;
  properties: Record<string, unknown>;
  /** A sticker's picture, shared by all its records and copies */
  image?: HTMLImageElement;
}

export function recordObject(object: FabricObject): ObjectRecord {
  if (object.group) return recordSelected(object, object.group);
  const image = object instanceof FabricImage ? (object.getElement() as HTMLImageElement) : undefined;
  // An image's own `toObject` would write the picture out as text.
  const { type, ...properties } = image ? FabricObject.prototype.toObject.call(object) : object.toObject();
  return { type, data: object.data, properties, image };
}

/** The place of an object that is selected together with others is relative to theirs. */
function recordSelected(object: FabricObject, selection: Group): ObjectRecord {
  const place = util.saveObjectTransform(object);
  util.addTransformToObject(object, selection.calcOwnMatrix());
  object.group = undefined;
  const record = recordObject(object);
  object.group = selection;
  object.set(place);
  return record;
}

/** Nothing has to load, so a scene comes back in one step, which no key press can come between. */
export function reviveObject({ type, data, properties, image }: ObjectRecord): FabricObject {
  const { path, text, styles, ...rest } = properties;
  const options: object = { ...rest, data, objectCaching: false };
  if (image) return new FabricImage(image, options);
  if (type === Path.type) return new Path(path as Path['path'], options);
  if (type === IText.type) return new IText(text as string, options);
  return type === Ellipse.type ? new Ellipse(options) : new Rect(options);
}
