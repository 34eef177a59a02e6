/*
 * Checks the shared controls in a real browser: where the focus goes when dialogs, panels and
 * lists open and close, which layer takes a key or a click, and what a double click or a held key
 * counts for. The tests share one page, opened before the first and closed after the last. Each
 * begins with show, which loads the page anew, so no open dialog or changed markup is carried
 * over. Where the focus may move a moment after the key, the check polls.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { noticed } from '../notices';
import { openWidgets, type WidgetsPage } from './openWidgets';

let widgets: WidgetsPage;
beforeAll(async () => {
  widgets = await openWidgets();
});
afterAll(() => widgets.close());

/**
 * Names the focused element by its trimmed text, which suits buttons. An element that contains a
 * button reads the same as the button itself, so such cases are told apart by id.
 */
const focused = () => widgets.page.evaluate(() => document.activeElement?.textContent?.trim());

test('Escape closes what lies on top, and the focus goes back where it came from', async () => {
  const { page, show } = widgets;
  await show('controls');
  const dialogs = page.locator('.ui-dialog');
  await page.getByRole('button', { name: '对话框', exact: true }).press('Enter');
  await page.getByRole('combobox', { name: '类型', exact: true }).press('Enter');
  await page.getByRole('option', { name: '全部服务' }).waitFor();

  await page.keyboard.press('Escape');
  await page.getByRole('listbox').waitFor({ state: 'detached' });
  // The first Escape took only the list. Had it reached the dialog as well, none would be left.
  expect(await dialogs.count()).toBe(1);

  await page.getByRole('button', { name: '再打开一个' }).press('Enter');
  await expect.poll(() => dialogs.count()).toBe(2);
  await page.getByRole('button', { name: '工具确认' }).focus(); // beneath, so out of reach
  expect(await focused()).not.toBe('工具确认');
  await page.keyboard.press('Escape');
  // Each Escape closes one dialog and returns the focus to the button that opened it: first the
  // one inside the lower dialog, then the one on the page.
  await expect.poll(focused).toBe('再打开一个');
  await page.keyboard.press('Escape');
  await expect.poll(focused).toBe('对话框');
});

// "before" removes the opener while the dialog is open, so closing finds nothing to return to.
// "after" lets the focus return first and then removes the element that holds it.
test.each(['before', 'after'])(
  'the focus goes to the nearest place that is left when the control that opened a dialog goes %s it closes',
  async (when) => {
    const { page, show } = widgets;
    await show('controls');
    await page.evaluate(() => {
      const card = document.querySelector('.ui-card');
      card?.insertAdjacentHTML('beforeend', '<ul><li id="a"><p></p></li><li id="b"><button>甲</button></li></ul>');
      const buttons = [...document.querySelectorAll('button')];
      // Appending an element that is already in the page moves it, so the button keeps its
      // listeners and still opens the dialog from inside row "a".
      document.querySelector('#a p')?.append(buttons.find(({ textContent }) => textContent === '对话框') as Element);
    });
    const removeRow = () => page.locator('#a').evaluate((row) => row.remove());
    await page.getByRole('button', { name: '对话框', exact: true }).press('Enter');
    if (when === 'before') await removeRow();
    await page.keyboard.press('Escape');
    if (when === 'after') {
      await expect.poll(focused).toBe('对话框');
      await removeRow();
    }
    // The neighbouring row itself takes the focus, not the button in it; the id shows this, as the
    // text of both is the same. Tab then goes on from there to the button.
    await expect.poll(() => page.evaluate(() => document.activeElement?.id)).toBe('b');
    await page.keyboard.press('Tab');
    expect(await focused()).toBe('甲');
  },
);

test('the keyboard enters a panel that opens beside its button, and comes back', async () => {
  const { page, show } = widgets;
  await show('prompt');
  await page.getByRole('button', { name: '在弹出面板里' }).press('Enter');
  const panel = page.getByRole('dialog', { name: '在弹出面板里' });
  // The panel element itself must hold the focus, not something inside it.
  await expect.poll(() => panel.evaluate((element) => element === document.activeElement)).toBe(true);
  await page.keyboard.press('Escape');
  await expect.poll(focused).toBe('在弹出面板里');
});

test('a dialog that stays on top works above every other and leaves them open', async () => {
  const { page, show } = widgets;
  await show('controls');
  await page.getByRole('button', { name: '对话框', exact: true }).click();
  await page.getByRole('button', { name: '工具确认' }).click();
  // The opener still has the focus, so this dialog doesn't take it on opening, and the one below
  // stays usable.
  expect(await focused()).toBe('工具确认');
  await page.getByRole('button', { name: '再打开一个' }).press('Enter');
  await page.getByPlaceholder('搜索', { exact: true }).press('a');
  await page.getByRole('button', { name: '允许执行' }).click();
  await page.getByText('AI 请求调用工具').waitFor({ state: 'detached' });
  // The two left are those opened by "对话框" and "再打开一个"; answering the question closed neither.
  expect(await page.locator('.ui-dialog').count()).toBe(2);
});

test('a list may stand for nothing, and a cut name shows whole in its tooltip', async () => {
  const { page, show } = widgets;
  await show('controls');
  const service = page.getByRole('combobox', { name: '服务类型' });
  const hasFocus = () => service.evaluate((element) => element === document.activeElement);
  await service.click();
  const list = page.getByRole('dialog', { name: '服务类型' }).getByRole('listbox', { name: '服务类型' });
  await list.getByRole('option', { name: '全部服务' }).click();
  expect(await service.textContent()).toContain('全部服务');
  await page.getByRole('listbox').waitFor({ state: 'detached' });
  await expect.poll(hasFocus).toBe(true);
  await service.press('Enter');
  await expect.poll(hasFocus).toBe(false); // the list has taken it, and with it the keys
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.getByRole('listbox').waitFor({ state: 'detached' });
  await expect.poll(() => service.textContent()).toMatch(/\.xlsx$/);
  await expect.poll(hasFocus).toBe(true);
  // Takes the pointer away from where the list was clicked, so that the hover below enters the
  // name afresh.
  await page.mouse.move(0, 0);
  await service.locator('[data-tip]').hover();
  expect(await page.getByRole('tooltip').textContent()).toMatch(/\.xlsx$/);
});

test('a question waits for its answer, and a held key answers nothing', async () => {
  const { page, show } = widgets;
  await show('controls');
  const remove = page.getByRole('button', { name: '删除' });
  await remove.focus();
  await page.keyboard.down('Enter');
  await page.getByRole('alertdialog').waitFor();
  // A second "down" without an "up" between is what a held key sends: a repeat. If it answered the
  // question, there would be no "取消" left to click.
  await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  await page.getByRole('alertdialog').getByRole('button', { name: '取消' }).click();
  await noticed(page, '什么也没有删除');
});

test('a double click counts once, but on a pager twice', async () => {
  const { page, show } = widgets;
  await show('controls');
  const number = page.getByLabel('页码');
  const before = Number(await number.inputValue());
  await page.getByRole('button', { name: '下一页' }).dblclick();
  // Each of the two clicks turns a page, so from page 1 the pager would arrive at page 3.
  expect(Number(await number.inputValue())).toBe(before + 2);
  const notices = page.getByRole('button', { name: '角落通知' }); // each click shows or hides them
  // Counted twice, it would show the notices and hide them again, and the wait below would fail.
  await notices.dblclick();
  await page.getByText('注册成功').waitFor();
  await notices.click(); // by itself it counts
  await page.getByText('注册成功').waitFor({ state: 'detached' });
  await page.getByRole('button', { name: '删除' }).dblclick(); // the question opens over it, and stays
  await page.getByRole('alertdialog').getByRole('button', { name: '取消' }).click();
});

test('a dialog that fades out lets presses through to the page', async () => {
  const { page, show } = widgets;
  await show('controls');
  // Keeps the closed dialog in its leaving state for the whole test, so the check doesn't race the
  // animation.
  await page.addStyleTag({ content: '.ui-fade-leave-active { transition-duration: 1000s }' });
  const opener = page.getByRole('button', { name: '对话框', exact: true });
  await opener.click();
  await page.getByRole('dialog').getByRole('button', { name: '关闭' }).click();
  await page.locator('.ui-fade-leave-active').waitFor();
  const isReached = await opener.evaluate((button) => {
    const { x, y, width, height } = button.getBoundingClientRect();
    // The topmost element at the button's centre may be a child of the button, hence "contains"
    // and not equality.
    return button.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  });
  expect(isReached).toBe(true);
});
