/*
 * Carries one picture through the application in a single test: it is generated from a template,
 * repainted in part, painted over, filed in the gallery, cut out and sliced. Each stage is
 * measured against pixels kept from an earlier one, so the steps depend on their order. The walk
 * helpers move about the page, while the editor and toolkit drivers do the work inside those two
 * and hand back what was saved.
 */
import { expect, test } from 'vitest';
import { driveEditor, readPixels } from '../pictures/imageEditor';
import { driveToolkit } from '../pictures/toolkit';
import { expectPictures, install, walk } from './walk';

/**
 * Red, green, blue and alpha of a brush stroke, compared exactly, so the stroke must be fully
 * opaque where it is read.
 */
const INK = [255, 0, 0, 255];

test('a template → a picture → two edits → gallery → cut-out → slices', async () => {
  const running = await install();
  const { page } = running;
  const { button, click, arriveAt, prompt, visit, choose } = walk(page);
  const editor = driveEditor(page);
  const cards = page.locator('figure');
  const filed = async () => (await page.evaluate(() => api.gallery.invoke('listItemsPaged', null, '', 1, 99))).items;

  await visit('/canvas-square', '创意模板');
  await page.getByRole('radiogroup', { name: '模板来源' }).getByText('云端模板').click();
  await page.getByRole('tab', { name: '海报' }).click();
  await click('使用', page.getByRole('listitem').filter({ has: page.getByText('绘本插画', { exact: true }) }));
  await click('星空');
  await click('填入生图');
  await arriveAt('AI 生图');
  await expect.poll(() => prompt().inputValue()).toContain('画面中有星空');
  await choose('生图模型', 'Cloud Models');
  await choose('生图模型：模型', /GPT Image 1/);
  await click('开始生成');
  await expectPictures(cards, 1);
  // Read while the gallery holds this one picture, so the first item can be no other. It is the
  // measure for the first edit and for the size of the slices.
  const drawn = await readPixels((await filed())[0]?.file_path ?? '');

  async function editFirst() {
    await cards.first().hover();
    await click('编辑', cards.first());
    await editor.sheet.waitFor();
  }
  await editFirst();
  await editor.tool('AI 局部重绘');
  await click('矩形');
  await editor.drag([0.3, 0.3], [0.7, 0.7]);
  await editor.panel('AI 局部重绘').getByRole('textbox').first().click();
  await page.getByRole('dialog').getByRole('textbox').fill('一头鲸鱼');
  await click('保存');
  await click('开始重绘');
  await editor.panel('重绘对比').waitFor();
  await click('应用');
  await editor.toast('已应用重绘结果');
  const repainted = await editor.save();
  // The rectangle runs from 0.3 to 0.7 both ways, so 0.05 lies outside it and must keep its
  // colour, while 0.5 lies inside and must change.
  expect([repainted.size, repainted.at(0.05, 0.05)]).toEqual([drawn.size, drawn.at(0.05, 0.05)]);
  expect(repainted.at(0.5, 0.5)).not.toEqual(drawn.at(0.5, 0.5));
  await click('返回');
  await arriveAt('AI 生图');

  // The second edit begins with the first.
  const edited = cards.filter({ hasText: '儿童绘本插画' });
  await edited.hover();
  await click('编辑', edited);
  await editor.sheet.waitFor();
  await editor.tool('画笔');
  await editor.slide('笔刷大小', 30);
  await editor.drag([0.1, 0.85], [0.9, 0.85]);
  const twice = await editor.save();
  // The stroke runs level at 0.85 of the height and so misses the centre, which still shows the
  // repainting. That proves the second edit was laid over the first.
  expect([twice.at(0.5, 0.5), twice.at(0.5, 0.85)]).toEqual([repainted.at(0.5, 0.5), INK]);
  await click('另存到图库');
  await page.getByLabel('文件名').fill('星空鲸鱼');
  await click('保存');
  await editor.toast('已保存到图库');
  await click('返回');
  await arriveAt('AI 生图');

  await visit('/gallery', '本地图库');
  await expectPictures(cards, (await filed()).length);

  await visit('/ai-matting', 'AI 抠图');
  await click('从图库选择');
  await click('星空鲸鱼.png');
  await click('确定');
  await click('开始抠图（1 张）');
  await button('去切图').waitFor();
  await click('去切图');
  await arriveAt('切图');
  await click('2×2');
  const toolkit = driveToolkit(running);
  await toolkit.settledPreview();
  const slices = await toolkit.save('鲸鱼');
  // Two columns and two rows halve both sides: a picture of 1024 × 1024 would give four slices of
  // 512 × 512.
  expect(slices.map(({ width, height }) => [width * 2, height * 2])).toEqual(Array(4).fill(drawn.size));
  const topLeft = await readPixels(slices[0]?.file_path ?? '');
  const [width = 0, height = 0] = topLeft.size;
  // The corner has alpha 0, as the background was cut away. The slice's last pixel is the same
  // point as (width - 1, height - 1) of the whole, because this slice starts at the whole's
  // origin.
  expect([topLeft.at(0, 0)[3], topLeft.at(1, 1)]).toEqual([0, twice.pixel(width - 1, height - 1)]);

  // The toolkit's cards lead back into the editor, each with its tool in hand.
  for (const [card, tool] of [
    ['AI 消除', 'AI 局部重绘'],
    ['贴图', '贴图'],
    ['改尺寸/比例', '裁剪'],
    ['图片边角', '边角'],
  ] as const) {
    await toolkit.clickCard(card);
    await toolkit.choose([slices[0]?.file_path ?? '']);
    await editor.sheet.waitFor();
    // An open editor alone would not tell the four cards apart; the pressed button does.
    await page.getByRole('toolbar').getByRole('button', { name: tool, pressed: true }).waitFor();
  }
});
