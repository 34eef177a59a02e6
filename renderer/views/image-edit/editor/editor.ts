// What all tools work on: the picture, the canvas, the history and the active tool.

import type { FabricObject } from 'fabric';
import { onScopeDispose, readonly, shallowRef, watch } from 'vue';
import { oneAtATime } from '#common/queues';
import type { Size } from '#shell/pictures/surface';
import { type BaseImage, createBaseImage, createBasePainter } from './baseImage';
import { type Filters, NO_FILTERS } from './filters';
import { createHistory } from './history';
import { isLasting, isLayer, type ObjectRecord } from './objects';
import type { Picture } from './pictures';
import { createStage } from './stage';

export type ToolId = 'select' | 'crop' | 'corner' | 'rotate' | 'filter' | 'text' | 'sticker' | 'draw' | 'inpaint';

export interface ToolHooks {
  enter?(): void;
  leave?(): void;
  /** Undo, redo or another picture has replaced every object while the tool is active. */
  afterRestore?(): void;
  /** Paints the screen in its own way; `paintScene` paints the picture and the objects that pass the test. */
  paint?(context: CanvasRenderingContext2D, paintScene: (test?: (object: FabricObject) => boolean) => void): void;
}

/** Snapshots share their pictures, and a picture goes with the last snapshot that names it. */
interface EditorSnapshot {
  base: BaseImage;
  filters: Filters;
  objects: ObjectRecord[];
}

export type Editor = ReturnType<typeof createEditor>;

/** It ends with the effect scope in which it is made. */
export function createEditor(element: HTMLCanvasElement, opened: Picture, measureArea: () => Size) {
  const base = shallowRef(createBaseImage(opened, measureArea()));
  const filters = shallowRef(NO_FILTERS);
  const activeTool = shallowRef<ToolId>('select');
  const hooks: Partial<Record<ToolId, ToolHooks>> = {};

  const stage = createStage(element, { paint, onChange: () => history.saveHistory() });
  const { canvas } = stage;
  const repaint = () => canvas.requestRenderAll();
  const paintBase = createBasePainter(repaint);
  const { move, savePending, restart, ...history } = createHistory<EditorSnapshot>(() => ({
    base: base.value,
    filters: filters.value,
    objects: stage.recordObjects(isLasting),
  }));
  stage.resize(base.value.canvasSize);
  watch(filters, repaint);

  function paint(context: CanvasRenderingContext2D, objects: FabricObject[]) {
    function paintScene(test?: (object: FabricObject) => boolean) {
      paintBase(context, base.value, filters.value);
      for (const object of test ? objects.filter(test) : objects) object.render(context);
    }
    const ownWay = hooks[activeTool.value]?.paint;
    if (ownWay) ownWay(context, paintScene);
    else paintScene();
  }

  function defineTool(id: ToolId, toolHooks: ToolHooks) {
    hooks[id] = toolHooks;
  }

  /** Choosing the active tool again starts it afresh. */
  function selectTool(id: ToolId) {
    stage.endTyping();
    hooks[activeTool.value]?.leave?.();
    activeTool.value = id;
    stage.allowSelecting(id !== 'draw' && id !== 'inpaint');
    hooks[id]?.enter?.();
    repaint();
  }

  /** The user can go on while pictures are decoded, so whatever reads or replaces the whole scene takes its turn. */
  const inTurn = oneAtATime();

  /** `inTurn` for work that replaces the scene */
  function changeScene(work: () => void | Promise<void>) {
    return inTurn(() => {
      stage.endTyping();
      savePending();
      return work();
    });
  }

  /** Comes after the objects have changed: who watches the base image finds them as they stay. */
  function show(next: BaseImage, nextFilters: Filters) {
    if (next !== base.value) void base.value.original.putAway();
    stage.resize(next.canvasSize);
    filters.value = nextFilters;
    base.value = next;
    repaint();
  }

  function travel(by: -1 | 1) {
    return changeScene(() => {
      const snapshot = move(by);
      if (!snapshot) return;
      stage.replaceObjects(() => true, snapshot.objects);
      show(snapshot.base, snapshot.filters);
      hooks[activeTool.value]?.afterRestore?.();
    });
  }

  /** Only within `changeScene`. The picture comes fitted and without filters; the caller records the step. */
  function replaceBaseImage(picture: Picture, { keepLayers = false } = {}) {
    const next = createBaseImage(picture, measureArea());
    canvas.remove(...stage.objectsWhere((object) => !(keepLayers && isLayer(object))));
    const x = next.canvasSize.width / canvas.width;
    const y = next.canvasSize.height / canvas.height;
    for (const layer of canvas.getObjects()) {
      layer.set({ left: layer.left * x, top: layer.top * y, scaleX: layer.scaleX * x, scaleY: layer.scaleY * y });
      layer.setCoords();
    }
    stage.resetZoom();
    show(next, NO_FILTERS);
    hooks[activeTool.value]?.afterRestore?.();
  }

  // A save that was asked for before leaving still gets its picture.
  onScopeDispose(() =>
    inTurn(() => {
      base.value.original.drop();
      return canvas.dispose();
    }),
  );

  return {
    ...stage,
    ...history,
    base,
    filters,
    activeTool: readonly(activeTool),
    defineTool,
    selectTool,
    repaint,
    inTurn,
    changeScene,
    replaceBaseImage,
    restartHistory: restart,
    undo: () => travel(-1),
    redo: () => travel(1),
  };
}
