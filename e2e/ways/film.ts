import type { Page } from 'playwright-core';
import { waitFor } from '../application';
import { CLOUD_MODELS, type Layout, storedNodes } from '../canvas/canvasPages';

const FROM_A_PICTURE = {
  model_id: 'seedance-lite',
  mode: 'image_to_video',
  duration_seconds: 5,
  resolution: '720p',
  aspect_ratio: '16:9',
};

/** A canvas of text → picture → video → key frames */
export function filmOf(text: string): Layout {
  return {
    project: { title: '短片', ...CLOUD_MODELS },
    nodes: [
      ['textInput', 0, 0, { text }],
      ['text2img', 340, 0],
      ['aiVideo', 700, 0, { ...FROM_A_PICTURE, prompt: `${text}，镜头推近` }],
      ['videoFrames', 1060, 0],
      ['videoResult', 1060, 420],
    ],
    edges: [
      [0, 1, 'text-input'],
      [1, 2, 'image-input'],
      [2, 3, 'video-input'],
      [2, 4, 'input'],
    ],
  };
}

/** The cloud's task of that canvas, once the run has come to its video */
export function videoTaskOf(page: Page, projectId: string): Promise<string> {
  return waitFor(async () => (await storedNodes(page, projectId))[2]?.data.cloud_task_id, 'the video task');
}
