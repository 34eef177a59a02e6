import type { Locator, Page } from 'playwright-core';

/** Opens the list of that label and takes one of its entries. Without `exact`, a part of its name will do. */
export async function chooseIn(within: Page | Locator, list: string, option: string | RegExp, { exact = true } = {}) {
  const select = within.getByRole('combobox', { name: list, exact: true });
  await select.click();
  await select.page().getByRole('option', { name: option, exact }).click();
}
