import type { Component } from 'vue';
import type { NodeType } from '#common/canvasNodeTypes';
import type { CardData } from './frame/cardContext';
import ImageResultNode from './pictures/ImageResultNode.vue';
import Img2ImgNode from './pictures/Img2ImgNode.vue';
import RefImageNode from './pictures/RefImageNode.vue';
import Text2ImgNode from './pictures/Text2ImgNode.vue';
import QuickOrchestratorNode from './plan/QuickOrchestratorNode.vue';
import CharacterRefNode from './story/CharacterRefNode.vue';
import CreateCharacterNode from './story/CreateCharacterNode.vue';
import StoryboardNode from './story/StoryboardNode.vue';
import AiTextNode from './text/AiTextNode.vue';
import PromptSliceNode from './text/PromptSliceNode.vue';
import TextInputNode from './text/TextInputNode.vue';
import AiVideoNode from './video/AiVideoNode.vue';
import VideoFramesNode from './video/VideoFramesNode.vue';
import VideoInputNode from './video/VideoInputNode.vue';
import VideoResultNode from './video/VideoResultNode.vue';
import VideoReverseNode from './video/VideoReverseNode.vue';
import ImageRecognitionNode from './vision/ImageRecognitionNode.vue';
import MattingNode from './vision/MattingNode.vue';
import ReverseNode from './vision/ReverseNode.vue';

/** A node of an unknown type shows the bare frame. */
export const NODE_VIEWS: Record<NodeType, Component<{ data: CardData }>> = {
  textInput: TextInputNode,
  aiText: AiTextNode,
  text2img: Text2ImgNode,
  img2img: Img2ImgNode,
  refImage: RefImageNode,
  imageResult: ImageResultNode,
  quickOrchestrator: QuickOrchestratorNode,
  promptSlice: PromptSliceNode,
  reverse: ReverseNode,
  imageRecognition: ImageRecognitionNode,
  matting: MattingNode,
  aiVideo: AiVideoNode,
  videoResult: VideoResultNode,
  videoInput: VideoInputNode,
  videoFrames: VideoFramesNode,
  videoReverse: VideoReverseNode,
  storyboard: StoryboardNode,
  createCharacter: CreateCharacterNode,
  characterRef: CharacterRefNode,
};
