import type { Component } from 'vue';
import type { ByNodeType } from '#common/canvasNodeTypes';
import type { CardData } from './frame/cardContext';
import ImageResultNode from './pictures/ImageResultNode.vue';
import Img2ImgNode from './pictures/Img2ImgNode.vue';
import RefImageNode from './pictures/RefImageNode.vue';
import Text2ImgNode from './pictures/Text2ImgNode.vue';
import AiTextNode from './text/AiTextNode.vue';
import TextInputNode from './text/TextInputNode.vue';

/** The menus offer these types. A node of any other shows the bare frame. */
export const NODE_VIEWS: ByNodeType<Component<{ data: CardData }>> = {
  textInput: TextInputNode,
  aiText: AiTextNode,
  text2img: Text2ImgNode,
  img2img: Img2ImgNode,
  refImage: RefImageNode,
  imageResult: ImageResultNode,
};
