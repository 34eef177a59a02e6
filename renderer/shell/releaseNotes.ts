interface Release {
  version: string;
  /** YYYY-MM-DD */
  date: string;
  notes: string[];
}

/** Newest first; the first entry is the running version. */
export const CHANGELOG: Release[] = [
  {
    version: '0.1.0',
    date: '2026-12-26',
    notes: [
      '首个版本：在一个窗口里完成对话、创作与素材管理',
      '与智能体对话，智能体可以在工作区里读写文件、运行工具，改动前先征求你的同意',
      '登录云端账号即可使用云端模型，也可以在「模型服务」里添加自己的服务',
      '对话、设置和图片都保存在你选择的数据目录里',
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
