import type { Locator, Page } from 'playwright-core';

/** Opens the list of that label and takes one of its entries. Without `exact`, a part of its name will do. */
export async function chooseIn(within: Page | Locator, list: string, option: string | RegExp, { exact = true } = {}) {
  const select = within.getByRole('combobox', { name: list, exact: true });
  await select.click();
  await select.page().getByRole('option', { name: option, exact }).click();
}

/** Buttons by their whole name. The page is asked for at each use: it comes later than a file's helpers, and may change. */
export function buttonsOf(page: () => Page) {
  const button = (name: string | RegExp, within: Page | Locator = page()) =>
    within.getByRole('button', { name, exact: true });
  /** Of several with that name, the one in the dialog on top */
  const click = (name: string | RegExp, within?: Page | Locator) => button(name, within).last().click();
  return { button, click };
}
