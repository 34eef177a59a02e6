import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { useTemporaryUserData } from '#main/testing/userData';

const userData = useTemporaryUserData();
const idFile = join(userData, 'device-id.txt');

async function restart() {
  vi.resetModules();
  return import('./secrets');
}

beforeEach(() => rmSync(idFile, { recursive: true, force: true }));

test('a secret is readable after a restart, and only with the same device id', async () => {
  const first = await restart();
  const stored = first.encryptSecret('密钥 sk-1');
  expect(stored).toMatch(/^v1:[0-9a-f]{24}:[0-9a-f]{32}:[0-9a-f]{22}$/);
  expect(first.encryptSecret('密钥 sk-1')).not.toBe(stored);
  const id = readFileSync(idFile, 'utf8');
  expect(id).toMatch(/^[0-9a-f]{32}$/);

  writeFileSync(idFile, ` ${id}\n`);
  expect((await restart()).decryptSecret(stored)).toBe('密钥 sk-1');

  writeFileSync(idFile, 'another installation');
  const other = await restart();
  expect(() => other.decryptSecret(stored)).toThrow();
  expect(other.readSecret(stored)).toBe('');
  expect(other.readSecret('sk-in-clear')).toBe('sk-in-clear');
});

test.each(['sk-in-clear', 'v2:aa:bb:cc', 'v1:aa:bb', 'v1:aa:bb:cc:dd'])('%s is no encrypted secret', async (text) => {
  const { decryptSecret } = await restart();
  expect(() => decryptSecret(text)).toThrow('Invalid encrypted secret format');
});

test.each([
  { why: 'blank', content: ' \n', kept: false },
  { why: 'too long', content: 'x'.repeat(65), kept: false },
  { why: 'just short enough', content: 'x'.repeat(64), kept: true },
])('a device id that is $why', async ({ content, kept }) => {
  writeFileSync(idFile, content);
  const id = (await restart()).getDeviceId();
  expect(id === content).toBe(kept);
  expect(readFileSync(idFile, 'utf8')).toBe(id);
});

test('a device id that cannot be read is left alone', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  mkdirSync(idFile);
  const { getDeviceId } = await restart();
  expect(getDeviceId()).toMatch(/^[0-9a-f]{32}$/);
  expect(getDeviceId()).toBe(getDeviceId());
  expect(() => readFileSync(idFile)).toThrow('EISDIR');
});
