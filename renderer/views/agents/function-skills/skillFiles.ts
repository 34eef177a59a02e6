// Function skills as files: what one user exports, another one imports.
import type { SkillExportEntry, SkillImportResult } from '#common/records/skill';
import { translateError } from '#shell/errorMessages';
import { parseJson } from '#shell/jsonObject';

export function downloadSkills(entries: SkillExportEntry[], fileName: string) {
  const file = new Blob([JSON.stringify(entries, null, 2)], { type: 'application/json' });
  const link = document.createElement('a');
  link.href = URL.createObjectURL(file);
  link.download = fileName;
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000); // the download reads it after this call
}

/** A file holds a list of skills or a single one. */
export async function readSkills(file: File): Promise<Partial<SkillExportEntry>[]> {
  const content = parseJson(await file.text(), '文件');
  return Array.isArray(content) ? content : [content as Partial<SkillExportEntry>];
}

export function describeSkipped({ created, errors }: SkillImportResult): string {
  const reasons = errors.map(({ name, reason }) => `【${name}】${translateError(reason)}`);
  return [`导入完成：成功 ${created.length} 个，跳过 ${errors.length} 个。`, '', '跳过原因：', ...reasons].join('\n');
}
