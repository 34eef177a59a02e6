import type { ByNodeType, NodeType } from '#common/canvasNodeTypes';
import type { Executor } from '../executor';
import { executeAiText } from './aiText';
import { executeAiVideoNode, resumeVideo } from './aiVideo';
import { executeMatting, resumeCutOut } from './matting';
import { executeQuickOrchestrator } from './orchestrator';
import {
  executeCreateCharacterNode,
  executeImageResult,
  executeImg2Img,
  executeText2Img,
  resumeGeneration,
} from './pictures';
import { executeStoryboardNode } from './story';
import { executeVideoFramesNode, executeVideoReverseNode } from './videoStills';
import { executeImageRecognition, executeReverse } from './vision';

/** For a type without work of its own: what its nodes hold passes on along their edges. */
const passOn: Executor = async () => {};

export const EXECUTORS: Record<NodeType, Executor> = {
  textInput: passOn,
  aiText: executeAiText,
  quickOrchestrator: executeQuickOrchestrator,
  text2img: executeText2Img,
  img2img: executeImg2Img,
  refImage: passOn,
  imageResult: executeImageResult,
  promptSlice: passOn,
  reverse: executeReverse,
  imageRecognition: executeImageRecognition,
  matting: executeMatting,
  aiVideo: executeAiVideoNode,
  videoResult: passOn,
  videoInput: passOn,
  videoFrames: executeVideoFramesNode,
  videoReverse: executeVideoReverseNode,
  storyboard: executeStoryboardNode,
  createCharacter: executeCreateCharacterNode,
  characterRef: passOn,
};

/** For the types whose orders outlive the page: these bring a node what it has ordered from an earlier one. */
export const RESUMERS: ByNodeType<Executor> = {
  text2img: resumeGeneration,
  img2img: resumeGeneration,
  createCharacter: resumeGeneration,
  matting: resumeCutOut,
  aiVideo: resumeVideo,
};
