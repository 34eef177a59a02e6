// Every address of the application.
import { type Component, defineAsyncComponent, h } from 'vue';
import type { RouteRecordRaw } from 'vue-router';
import MainLayout from './shell/layout/MainLayout.vue';
import LoginView from './shell/login/LoginView.vue';

/**
 * Merges with the library's own interface, so that reading or writing these keys is checked by the
 * compiler. The guard in the router reads `requiresAuth` from every matched record, parents
 * included, but `guest` from the merged meta of the target.
 */
declare module 'vue-router' {
  interface RouteMeta {
    /** Shown in the header of the frame */
    title?: string;
    /** A signed-in user is sent away from it. */
    guest?: boolean;
    /** It and everything below it need a login. */
    requiresAuth?: boolean;
  }
}

/**
 * Fits `() => import('./X.vue')`, whose module holds the component as its default export. Being a
 * function, it loads nothing until it is called, which is what keeps a page's code out of the
 * start.
 */
type View = () => Promise<{ default: Component }>;

/**
 * Builds a record for the children of the layout. The path has no leading slash, so it is joined
 * to the parent's: "chat" becomes "/chat". No `requiresAuth` is set here, because the guard finds
 * it on the parent; a page listed outside that parent would open without a login. The name is used
 * elsewhere too: the start compares the current route with "chat", and a redirect below leads to
 * "models".
 */
function page(path: string, name: string, title: string, view: View): RouteRecordRaw {
  // The frame changes at once and the page follows with its code; the router's own lazy loading holds back both.
  const Page = defineAsyncComponent(view);
  // The router gets an ordinary component and can finish the navigation without waiting for the
  // import. `Page` is made once per route, outside `render`: made inside, it would be a new
  // component type at each rendering, and the page would be mounted afresh and lose its state.
  return { path, name, component: { render: () => h(Page) }, meta: { title } };
}

/**
 * Only the login page stands outside the layout and its login rule. The order of the children does
 * not decide between them, since vue-router ranks a fixed segment above a parameter:
 * "/knowledge/vectors" opens the statistics although ":categoryId" is listed first, so no category
 * could be reached under the id "vectors". The last entry also matches slashes and ranks lowest.
 * Signed out, "/foo/bar" is redirected to "/chat", and the guard then sends that to "/login".
 */
export const routes: RouteRecordRaw[] = [
  { path: '/login', name: 'login', component: LoginView, meta: { guest: true } },
  {
    path: '/',
    component: MainLayout,
    meta: { requiresAuth: true },
    children: [
      { path: '', redirect: '/chat' },
      page('chat', 'chat', '对话', () => import('./views/chat/ChatView.vue')),
      page('bots', 'bots', '智能体', () => import('./views/agents/BotListView.vue')),
      page('knowledge', 'knowledge', '知识库', () => import('./views/knowledge/KnowledgeView.vue')),
      page(
        'knowledge/:categoryId',
        'knowledgeCategory',
        '知识库分类',
        () => import('./views/knowledge/KnowledgeCategoryView.vue'),
      ),
      page(
        'knowledge/vectors',
        'vectorStats',
        '向量统计',
        () => import('./views/knowledge/statistics/VectorStatsView.vue'),
      ),
      page('models', 'models', '模型服务', () => import('./views/settings/ModelsView.vue')),
      { path: 'video-models', redirect: { name: 'models', query: { tab: 'video' } } },
      page('ai-matting', 'aiMatting', 'AI 抠图', () => import('./views/matting/MattingView.vue')),
      page('personas', 'personas', '人格规则', () => import('./views/agents/personas/PersonaView.vue')),
      page('tools', 'tools', '小工具', () => import('./views/agents/function-skills/SkillView.vue')),
      page('skills', 'skills', 'Skills技能', () => import('./views/agents/prompt-skills/SkillsView.vue')),
      page('mcps', 'mcps', 'MCP技能', () => import('./views/agents/mcp/McpView.vue')),
      page('image-gen', 'imageGen', 'AI 生图', () => import('./views/image-gen/ImageGenView.vue')),
      page('batch-gen', 'batchGen', '批量生图', () => import('./views/image-gen/BatchGenView.vue')),
      page(
        'image-to-prompt',
        'imageToPrompt',
        '图片反推',
        () => import('./views/prompts/image-to-prompt/Image2PromptView.vue'),
      ),
      page('image-toolkit', 'imageToolkit', '图像处理', () => import('./views/toolkit/hub/ImageToolkitView.vue')),
      page(
        'image-toolkit/collage',
        'imageToolkitCollage',
        '拼图拼接',
        () => import('./views/toolkit/collage/CollageView.vue'),
      ),
      page(
        'image-toolkit/watermark',
        'imageToolkitWatermark',
        '加水印',
        () => import('./views/toolkit/watermark/WatermarkView.vue'),
      ),
      page(
        'image-toolkit/format-convert',
        'imageToolkitFormatConvert',
        '格式转换',
        () => import('./views/toolkit/convert/FormatConvertView.vue'),
      ),
      page(
        'image-toolkit/compress',
        'imageToolkitCompress',
        '图片压缩',
        () => import('./views/toolkit/compress/CompressView.vue'),
      ),
      page('image-toolkit/slice', 'imageToolkitSlice', '切图', () => import('./views/toolkit/slice/SliceView.vue')),
      page('image-toolkit/gif', 'imageToolkitGif', 'GIF 制作', () => import('./views/toolkit/gif/GifView.vue')),
      page('inspiration', 'inspiration', '灵感广场', () => import('./views/prompts/inspiration/InspirationView.vue')),
      page('my-creations', 'myCreations', '图片创作', () => import('./views/image-gen/MyCreationsView.vue')),
      page('video-creations', 'videoCreations', '视频创作', () => import('./views/video/VideoCreationsView.vue')),
      page('ai-video', 'aiVideo', 'AI 视频', () => import('./views/video/AiVideoView.vue')),
      page(
        'canvas-square',
        'canvasSquare',
        '创意模板',
        () => import('./views/prompts/templates/CreativeTemplatesView.vue'),
      ),
      page('image-edit/:id', 'imageEdit', '图片编辑', () => import('./views/image-edit/ImageEditView.vue')),
      page('canvas', 'canvas', '流式画布', () => import('./views/canvas/CanvasListView.vue')),
      page('canvas/:id', 'canvasEditor', '流式画布编辑', () => import('./views/canvas/CanvasEditorView.vue')),
      page('gallery', 'gallery', '本地图库', () => import('./views/gallery/GalleryView.vue')),
      page('prompts', 'prompts', '提示词', () => import('./views/prompts/presets/PromptManageView.vue')),
      page('settings', 'settings', '设置', () => import('./views/settings/SettingsView.vue')),
      page('user-center', 'userCenter', '用户中心', () => import('./views/account/center/UserCenterView.vue')),
      page('plans-store', 'plansStore', '套餐商城', () => import('./views/account/store/PlansStoreView.vue')),
      page('recharge', 'recharge', '充值', () => import('./views/account/recharge/RechargeView.vue')),
      page('oem-channel', 'oemChannel', '渠道中心', () => import('./views/account/channel/OemChannelCenterView.vue')),
    ],
  },
  { path: '/:unknown(.*)', redirect: '/chat' },
];
