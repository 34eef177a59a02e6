/*
 * Checks appName and the letters that deriveAbbr takes from names in different scripts.
 */
import { expect, test, vi } from 'vitest';

// identity reads runtimeConfig while it loads, so the stub has to stand before the dynamic import.
vi.stubGlobal('runtimeConfig', { appName: '', iconDataUrl: '' });
const { appName, deriveAbbr } = await import('./identity');

test('the badge shows two letters or characters of the name', () => {
  expect(appName).toBe('Trellisk');
  const badges = {
    'my app': 'MY',
    ' 9lives ': '9L',
    a: 'A',
    创作工坊: '创作',
    茶: '茶',
    '--': 'TR',
    '': 'TR',
    㐀ab: 'AB',
  };
  for (const [name, badge] of Object.entries(badges)) expect(deriveAbbr(name)).toBe(badge);
});
