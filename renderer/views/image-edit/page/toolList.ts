import {
  Brush,
  Crop,
  MousePointer2,
  RotateCw,
  SlidersHorizontal,
  SquareRoundCorner,
  Sticker,
  Type,
  WandSparkles,
} from 'lucide-vue-next';
import type { Component } from 'vue';
import type { ToolId } from '../editor/editor';

/** In the order of the tool column */
export const tools: { id: ToolId; label: string; icon: Component }[] = [
  { id: 'select', label: '选择', icon: MousePointer2 },
  { id: 'crop', label: '裁剪', icon: Crop },
  { id: 'corner', label: '边角', icon: SquareRoundCorner },
  { id: 'rotate', label: '旋转/翻转', icon: RotateCw },
  { id: 'filter', label: '滤镜', icon: SlidersHorizontal },
  { id: 'text', label: '文字', icon: Type },
  { id: 'sticker', label: '贴图', icon: Sticker },
  { id: 'draw', label: '画笔', icon: Brush },
  { id: 'inpaint', label: 'AI 局部重绘', icon: WandSparkles },
];
