// The menu of the frame: its entries, who sees them, and which one is current.
import {
  BookOpen,
  Bot,
  GalleryThumbnails,
  GalleryVerticalEnd,
  Hammer,
  Image,
  Images,
  Inbox,
  Layers,
  LayoutGrid,
  MessageCircle,
  MessageSquareText,
  MonitorPlay,
  Palette,
  Puzzle,
  ScanText,
  Scissors,
  Server,
  Sun,
  UserRound,
  Video,
  Workflow,
  Zap,
} from 'lucide-vue-next';
import type { Component } from 'vue';
import type { CloudPermissions } from '#common/cloud/account';
import type { MenuOverrides } from '#common/cloud/site';
import { entryOf } from '#common/loose';

interface NavLeaf {
  /** The page's address, and the key of its override */
  path: string;
  label: string;
  icon: Component;
  /** Shown while the account has one of these rights */
  requireAnyPermission?: (keyof CloudPermissions)[];
}

export interface NavGroup {
  key: string;
  label: string;
  icon: Component;
  children: NavLeaf[];
}

export type NavItem = NavLeaf | NavGroup;

const allNavItems: NavItem[] = [
  { path: '/chat', label: '对话', icon: MessageCircle },
  { path: '/bots', label: '智能体', icon: Bot },
  { path: '/knowledge', label: '知识库', icon: BookOpen },
  {
    path: '/models',
    label: '模型服务',
    icon: Layers,
    requireAnyPermission: ['allow_custom_provider', 'allow_custom_video_provider', 'allow_custom_matting_provider'],
  },
  { path: '/personas', label: '人格规则', icon: UserRound },
  {
    key: 'group:ai-creation',
    label: 'AI 创作',
    icon: Palette,
    children: [
      { path: '/image-gen', label: 'AI 生图', icon: Image },
      { path: '/batch-gen', label: '批量生图', icon: Images },
      { path: '/image-to-prompt', label: '图片反推', icon: ScanText },
      {
        path: '/ai-matting',
        label: 'AI 抠图',
        icon: Scissors,
        requireAnyPermission: ['allow_image_matting', 'allow_custom_matting_provider'],
      },
      { path: '/canvas', label: '流式画布', icon: Workflow },
      { path: '/ai-video', label: 'AI 视频', icon: Video },
    ],
  },
  { path: '/image-toolkit', label: '图像处理', icon: GalleryVerticalEnd },
  { path: '/inspiration', label: '灵感广场', icon: Sun },
  { path: '/canvas-square', label: '创意模板', icon: LayoutGrid },
  {
    key: 'group:my-creations',
    label: '我的创作',
    icon: Inbox,
    children: [
      { path: '/my-creations', label: '图片创作', icon: Image },
      { path: '/video-creations', label: '视频创作', icon: MonitorPlay },
    ],
  },
  {
    key: 'group:extensions',
    label: '扩展能力',
    icon: Puzzle,
    children: [
      { path: '/gallery', label: '本地图库', icon: GalleryThumbnails },
      { path: '/prompts', label: '提示词', icon: MessageSquareText },
      { path: '/tools', label: '小工具', icon: Hammer },
      { path: '/skills', label: 'Skills技能', icon: Zap },
      { path: '/mcps', label: 'MCP服务', icon: Server },
    ],
  },
];

/** The entries that the account may see, under the names that the cloud gives them. */
export function buildMenu(permissions: CloudPermissions, overrides: MenuOverrides): NavItem[] {
  const overrideOf = (key: string) => entryOf(overrides, key);

  function applyOverride<Item extends NavItem>(item: Item, key: string): Item[] {
    const { visible, title } = overrideOf(key) ?? {};
    if (visible === false) return [];
    return [typeof title === 'string' && title ? { ...item, label: title } : item];
  }

  function showLeaf(leaf: NavLeaf): NavLeaf[] {
    // An entry that depends on a right is neither hidden nor renamed by the cloud.
    if (leaf.requireAnyPermission) return leaf.requireAnyPermission.some((right) => permissions[right]) ? [leaf] : [];
    return applyOverride(leaf, leaf.path);
  }

  return allNavItems.flatMap((item): NavItem[] => {
    if ('path' in item) return showLeaf(item);
    const children = item.children.flatMap(showLeaf);
    return children.length ? applyOverride({ ...item, children }, item.key) : [];
  });
}

/** Whether a page is the one of a menu entry, or lies below it. */
export function pathMatches(current: string, path: string): boolean {
  return current === path || current.startsWith(`${path}/`);
}
