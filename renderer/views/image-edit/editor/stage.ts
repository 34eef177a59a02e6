// The canvas and the objects on it.

import { ActiveSelection, Canvas, config, type FabricObject, IText, type TMat2D } from 'fabric';
import { onScopeDispose, shallowRef } from 'vue';
import { clamp } from '#common/numbers';
import type { Size } from '#shell/pictures/surface';
import { createDeleteControl, HANDLES } from './handles';
import { isLasting, isLayer, type ObjectRecord, type Role, recordObject, reviveObject } from './objects';

const ZOOM_PER_UNIT = 0.999;
const LEAST_ZOOM = 0.2;
const MOST_ZOOM = 5;
const UNZOOMED: TMat2D = [1, 0, 0, 1, 0, 0];

config.disableStyleCopyPaste = true; // pasted letters would keep a size of their own when their text is scaled
Object.assign(ActiveSelection.ownDefaults, HANDLES);

interface StageOptions {
  /** Paints the whole scene, in scene units. */
  paint: (context: CanvasRenderingContext2D, objects: FabricObject[]) => void;
  /** Objects were deleted, moved, scaled or turned, or a text was typed. */
  onChange: () => void;
}

export function createStage(element: HTMLCanvasElement, { paint, onChange }: StageOptions) {
  config.devicePixelRatio = devicePixelRatio; // the library asks only once, and the window may have changed screens
  // An export paints objects too, also those that the zoom has moved out of view.
  const canvas = new Canvas(element, { preserveObjectStacking: true, skipOffscreen: false });
  canvas._renderObjects = paint;
  const view = shallowRef(UNZOOMED);
  const deleteControl = createDeleteControl((object) => deleteObjects([object]));

  canvas.on('mouse:wheel', ({ e: event, viewportPoint }) => {
    event.preventDefault();
    event.stopPropagation();
    const zoom = canvas.getZoom() * ZOOM_PER_UNIT ** event.deltaY;
    canvas.zoomToPoint(viewportPoint, clamp(zoom, LEAST_ZOOM, MOST_ZOOM));
    view.value = canvas.viewportTransform;
  });

  function resetZoom() {
    canvas.setViewportTransform([...UNZOOMED]);
    view.value = UNZOOMED;
  }

  function resize(size: Size) {
    if (size.width !== canvas.width || size.height !== canvas.height) canvas.setDimensions(size);
  }

  /** Gives an object what no record carries. Without a cache it is as sharp in an export as on the screen. */
  function dress(object: FabricObject, role = object.data?.role) {
    if (role) object.data = { ...object.data, role };
    object.set({ ...HANDLES, objectCaching: false, lockScalingFlip: role === 'text' || role === 'crop-rect' });
    if (isLayer(object)) object.controls = { ...object.controls, deleteControl };
    return object;
  }

  function addSelected(object: FabricObject, role: Role) {
    deselect();
    canvas.add(dress(object, role));
    canvas.setActiveObject(object);
  }

  function deselect() {
    canvas.discardActiveObject();
    canvas.requestRenderAll();
  }

  /** A text counts as changed once it is no longer typed. */
  function endTyping() {
    const text = canvas.getActiveObject();
    if (text instanceof IText && text.isEditing) text.exitEditing();
  }
  canvas.on('object:modified', ({ target }) => {
    if (target.data?.role !== 'crop-rect') onChange();
  });

  /** Whether the pointer can take objects, one by one or together */
  function allowSelecting(isAllowed: boolean) {
    if (!isAllowed) deselect();
    canvas.selection = isAllowed;
    canvas.skipTargetFind = !isAllowed;
  }

  /** From the lowest up. Objects that were selected together are let go, and so have their own places again. */
  function objectsWhere(test: (object: FabricObject) => boolean) {
    if (canvas.getActiveObject() instanceof ActiveSelection) deselect();
    return canvas.getObjects().filter(test);
  }

  const recordObjects = (test: (object: FabricObject) => boolean) => canvas.getObjects().filter(test).map(recordObject);

  function replaceObjects(test: (object: FabricObject) => boolean, records: ObjectRecord[]) {
    canvas.remove(...objectsWhere(test));
    canvas.add(...records.map((record) => dress(reviveObject(record))));
    canvas.requestRenderAll();
  }

  function deleteObjects(objects: FabricObject[]) {
    if (!objects.length) return;
    deselect();
    canvas.remove(...objects);
    onChange();
  }

  const deleteActiveObject = () => deleteObjects(canvas.getActiveObjects().filter(isLasting));

  onScopeDispose(deselect); // a text that is being typed has a field in the document

  return {
    canvas,
    /** From scene units to the screen */
    view,
    resetZoom,
    resize,
    dress,
    addSelected,
    deselect,
    endTyping,
    allowSelecting,
    objectsWhere,
    recordObjects,
    replaceObjects,
    deleteActiveObject,
  };
}
