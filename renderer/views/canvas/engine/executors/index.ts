import type { ByNodeType } from '#common/canvasNodeTypes';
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

/** A type without a row has no work: what it holds passes on along its edges. */
export const EXECUTORS: ByNodeType<Executor> = {
  aiText: executeAiText,
  text2img: executeText2Img,
  img2img: executeImg2Img,
  imageResult: executeImageResult,
  reverse: executeReverse,
  imageRecognition: executeImageRecognition,
  matting: executeMatting,
  quickOrchestrator: executeQuickOrchestrator,
  aiVideo: executeAiVideoNode,
  videoFrames: executeVideoFramesNode,
  videoReverse: executeVideoReverseNode,
  storyboard: executeStoryboardNode,
  createCharacter: executeCreateCharacterNode,
};

/** What is made behind the pages outlives them. These bring it to the node that has ordered it. */
export const RESUMERS: ByNodeType<Executor> = {
  text2img: resumeGeneration,
  img2img: resumeGeneration,
  createCharacter: resumeGeneration,
  matting: resumeCutOut,
  aiVideo: resumeVideo,
};
