interface Release {
  version: string;
  /** YYYY-MM-DD */
  date: string;
  notes: string[];
}

/** Newest first; the first entry is the running version, unless a brand counts its own. */
export const CHANGELOG: Release[] = [
  {
    version: '0.1.0',
    date: '2026-12-26',
    notes: [
      '首个版本：在一个窗口里完成对话、创作与素材管理',
      '与智能体对话，智能体可以在工作区里读写文件、运行工具，改动前先征求你的同意',
      '把文档放进「知识库」，智能体回答时会从中查找',
      '内置演示文稿技能：智能体可以把主题、文档或网页做成 PPTX',
      '「AI 生图」「批量生图」「图片反推」「AI 抠图」和「AI 视频」，作品收在「我的创作」里',
      '在「流式画布」上把文字、图片和视频节点连成流程，一次运行',
      '用图片编辑器和「图像处理」修整图片，从「灵感广场」和「创意模板」获取灵感',
      '登录云端账号即可使用云端模型，也可以在「模型服务」里添加自己的服务',
      '对话、设置和图片都保存在你选择的数据目录里，可以在「设置」里备份和恢复',
      '界面支持浅色与深色，默认跟随系统',
    ],
  },
];

export function getReleaseNotes(version: string) {
  return CHANGELOG.find((release) => release.version === version)?.notes;
}

/** The lines of an update announcement, whose notes may be a text or a list of texts and records. */
export function parseUpstreamReleaseNotes(raw: unknown): string[] {
  if (typeof raw === 'string') {
    return raw
      .split('\n')
      .map((line) => line.replace(/^[\s\-*•·#>]+/, '').trim())
      .filter(Boolean);
  }
  if (!Array.isArray(raw)) return [];
  return raw.flatMap((entry) =>
    parseUpstreamReleaseNotes(typeof entry === 'string' ? entry : (entry?.note ?? entry?.notes)),
  );
}
