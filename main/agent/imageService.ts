// What agents use of image generation. Until it is provided, every order fails with a text for the user.
import type { AskingWindow } from '#common/operations';

export interface GenerateImagesOptions {
  prompt: string;
  modelProviderId: string;
  modelId: string;
  /** A ratio such as "1:1", or pixels. */
  size: string;
  quality: string;
  batchCount: number;
  /** Data URLs. */
  refImages?: string[];
  /** Named in every progress event. */
  progressContext: { conversationId: string; requestId: string; source: 'chat' };
}

export interface GeneratedImage {
  status: string;
  error: string;
  /** The stored file, relative to the data directory. */
  result_path: string;
}

/** A picture that fails is a record with the status "error". */
export type GenerateImages = (options: GenerateImagesOptions, window: AskingWindow | null) => Promise<GeneratedImage[]>;

let generate: GenerateImages = async () => {
  throw new Error('图片生成暂时不可用');
};

export function provideImageGeneration(provided: GenerateImages): void {
  generate = provided;
}

export const generateImages: GenerateImages = (options, window) => generate(options, window);
