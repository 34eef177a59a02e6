import { randomUUID } from 'node:crypto';
import { getDatabase } from '#main/core/store/database';

/** Gives a store without any template category its first one. */
export function seedCreativeTemplatePresets(): void {
  const now = new Date().toISOString();
  getDatabase()
    .prepare(
      `INSERT INTO creative_template_categories (id, name, description, created_at, updated_at)
       SELECT ?, '我的模板', '默认本地分类，用于保存常用的提示词模板', ?, ?
       WHERE NOT EXISTS (SELECT 1 FROM creative_template_categories)`,
    )
    .run(randomUUID(), now, now);
}
