/** One picture that was ordered, whatever became of it. */
export interface ImageGeneration {
  id: string;
  session_id: string;
  prompt: string;
  revised_prompt: string;
  ref_images: string[];
  model_provider_id: string;
  model_id: string;
  size: string;
  quality: string;
  /** The stored file, relative to the data directory; empty until it is there. */
  result_path: string;
  result_url: string;
  status: 'pending' | 'generating' | 'done' | 'error';
  error: string;
  /** The masked request of a failure. */
  raw_request: string;
  created_at: string;
}

interface GenerationRun {
  sessionId: string;
  /** Pictures of this run, and how many of them are finished. */
  total: number;
  completed: number;
  /** `chat` for what an agent orders behind a conversation. */
  source: 'image-gen' | 'chat';
  conversationId?: string;
  requestId?: string;
}

interface OfOnePicture {
  /** Position in the run, from 0. */
  index: number;
  /** The id of its record. */
  genId: string;
}

export type ImageGenProgressEvent = GenerationRun &
  (
    | { type: 'start'; prompt: string }
    | ({ type: 'generating'; prompt: string } & OfOnePicture)
    | ({ type: 'completed'; generation: ImageGeneration } & OfOnePicture)
    | ({ type: 'error'; error: string; raw_request: string } & OfOnePicture)
    | { type: 'done' }
  );
