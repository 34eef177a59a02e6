/** One picture that was ordered, whatever became of it. */
export interface ImageGeneration {
  /** Called `genId` wherever it stands outside its record */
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
  /** Where the service keeps the picture, if it said so. A failure has one too when the picture could not be fetched. */
  result_url: string;
  status: 'pending' | 'generating' | 'done' | 'error';
  error: string;
  /** The masked request of a failure. */
  raw_request: string;
  created_at: string;
}

export type ImageFailure = Pick<ImageGeneration, 'error' | 'raw_request' | 'result_url'>;

/** As pages of the history hold it: without the reference pictures, which may be megabytes of text. */
export type ListedGeneration = Omit<ImageGeneration, 'ref_images'>;

export interface ImageGenerationPage {
  items: ListedGeneration[];
  total: number;
}

export interface ImageSession {
  id: string;
  title: string;
  model_provider_id: string | null;
  model_id: string;
  created_at: string;
  updated_at: string;
}

export type ImageSessionInput = Partial<Pick<ImageSession, 'title' | 'model_provider_id' | 'model_id'>>;

export interface GenerateImagesOptions {
  prompt: string;
  /** "cloud:default", or the id of one of the user's services. */
  modelProviderId: string;
  modelId: string;
  /** A ratio such as "16:9", or pixels such as "1024x1024". */
  size: string;
  tierId?: string;
  quality?: string;
  /** From 1 to 10. */
  batchCount?: number;
  /** Each a data URL, bare base64, a web address or a `local-file:` address. */
  refImages?: string[];
  /** A PNG that covers the first reference, as a data URL or bare base64. */
  mask?: string;
  sessionId?: string;
  /** With these the file goes into the folder of a canvas project, named after its node. */
  canvasProjectId?: string;
  canvasNodeId?: string;
  /** For the first picture, chosen by who must find it again when the page that has ordered it is gone */
  genId?: string;
  /** The records in answer and events come without the references, which each of them would repeat. */
  omitRefImages?: boolean;
  /** Named in every progress event. */
  progressContext?: Partial<Pick<GenerationRun, 'source' | 'conversationId' | 'requestId'>>;
}

export interface GenerationRun {
  sessionId: string;
  /** Pictures of this run, and how many of them are finished. */
  total: number;
  completed: number;
  /** `queue` for a job of "AI 生图", `chat` for what an agent orders behind a conversation. */
  source: 'image-gen' | 'queue' | 'chat';
  conversationId?: string;
  requestId?: string;
}

interface OfOnePicture {
  /** Position in the run, from 0. */
  index: number;
  genId: string;
}

export type ImageGenStep =
  | { type: 'start'; prompt: string }
  | ({ type: 'generating'; prompt: string } & OfOnePicture)
  /** Without `generation` when the record was deleted while its picture was made. */
  | ({ type: 'completed'; generation?: ImageGeneration } & OfOnePicture)
  | ({ type: 'error' } & ImageFailure & OfOnePicture)
  | { type: 'done' };

export type ImageGenProgressEvent = GenerationRun & ImageGenStep;
