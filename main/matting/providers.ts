// The user's own segmentation accounts. A whole row never leaves this file.
import { randomUUID } from 'node:crypto';
import {
  DEFAULT_MATTING_ENDPOINT,
  DEFAULT_MATTING_REGION,
  type MattingProviderInput,
  type MattingProviderSummary,
} from '#common/records/matting';
import { decryptSecret, encryptSecret } from '#main/core/secrets';
import { toFlag } from '#main/core/store/columns';
import { getDatabase } from '#main/core/store/database';
import type { MattingCredentials } from './vendor';

/**
 * Counted in UTF-16 units, as `slice` counts them; `updateTestResult` cuts a longer message to
 * this length before it is stored.
 */
const KEPT_TEST_MESSAGE = 500;

/**
 * A row as the table holds it: the whole key ID instead of its mask, the secret in encrypted form,
 * and the default flag as 0 or 1. Only `toSummary` turns it into what callers outside get to see.
 */
interface MattingProvider extends Omit<MattingProviderSummary, 'access_key_id_masked' | 'is_default'> {
  access_key_id: string;
  access_key_secret_enc: string;
  is_default: 0 | 1;
}

/**
 * Twelve characters such as `ABCDEFGHIJKL` become `ABCD****IJKL`. With eight or fewer, the first
 * four and the last four together would give the whole ID away, so nothing of it is shown.
 */
function maskAk(keyId: string): string {
  if (!keyId) return '';
  return keyId.length <= 8 ? '****' : `${keyId.slice(0, 4)}****${keyId.slice(-4)}`;
}

function toSummary(row: MattingProvider): MattingProviderSummary {
  // The rows come from `SELECT *`, and whatever is not taken out by name here passes into the
  // summary. A new column that must stay inside has to be named on this line.
  const { access_key_id, access_key_secret_enc: _secret, is_default, ...shown } = row;
  return { ...shown, access_key_id_masked: maskAk(access_key_id), is_default: Boolean(is_default) };
}

function getProvider(id: string): MattingProvider | null {
  return (
    getDatabase().prepare<[string], MattingProvider>('SELECT * FROM matting_providers WHERE id = ?').get(id) ?? null
  );
}

export function getProviderSummary(id: string): MattingProviderSummary | null {
  const row = getProvider(id);
  return row && toSummary(row);
}

function requireSummary(id: string): MattingProviderSummary {
  const summary = getProviderSummary(id);
  if (!summary) throw new Error('Provider not found');
  return summary;
}

/** The default first, then the oldest */
export function listProviders(): MattingProviderSummary[] {
  // The flag is 1 for the default, hence the descending order. `rowid` decides between rows
  // created in the same millisecond.
  return getDatabase()
    .prepare<[], MattingProvider>('SELECT * FROM matting_providers ORDER BY is_default DESC, created_at, rowid')
    .all()
    .map(toSummary);
}

function requireText(text: string | undefined, refusal: string): string {
  const trimmed = text?.trim();
  if (!trimmed) throw new Error(refusal);
  return trimmed;
}

/** Writes one row; when that makes it the default, it is the only one. */
function writeRow(sql: string, values: { id: string; is_default?: 0 | 1 } & Record<string, unknown>) {
  const database = getDatabase();
  // Clearing the old default and writing the row succeed or fail together: when the second
  // statement throws, the former default keeps its flag.
  database.transaction(() => {
    // Has to come before the write, or it would clear the flag that the row has just been given. A
    // flag of 0 or undefined leaves the other rows alone.
    if (values.is_default) database.prepare('UPDATE matting_providers SET is_default = 0').run();
    database.prepare(sql).run({ ...values, now: new Date().toISOString() });
  })();
  return requireSummary(values.id);
}

export function createProvider(data: MattingProviderInput): MattingProviderSummary {
  const name = requireText(data.name, '名称不能为空');
  const keyId = requireText(data.access_key_id, 'Access Key ID 不能为空');
  // Checks only. The trimmed text is dropped, and the secret is encrypted below exactly as it was
  // given.
  requireText(data.access_key_secret, 'Access Key Secret 不能为空');
  return writeRow(
    `INSERT INTO matting_providers (id, name, type, access_key_id, access_key_secret_enc, endpoint, region_id,
       is_default, remark, created_at, updated_at)
     VALUES (@id, @name, 'aliyun_viapi', @keyId, @secret, @endpoint, @region, @is_default, @remark, @now, @now)`,
    {
      id: randomUUID(),
      name,
      keyId,
      secret: encryptSecret(data.access_key_secret),
      endpoint: data.endpoint || DEFAULT_MATTING_ENDPOINT,
      region: data.region_id || DEFAULT_MATTING_REGION,
      is_default: toFlag(data.is_default),
      remark: data.remark ?? '',
    },
  );
}

/** What is left out stays, and so does the secret when the new one is empty. */
export function updateProvider(id: string, data: Partial<MattingProviderInput>): MattingProviderSummary {
  // Throws for an unknown ID before `writeRow` runs, where a change to the default would already
  // have cleared the flag of the others while the UPDATE matched no row.
  const unchanged = requireSummary(id);
  const changes = {
    name: data.name?.trim(),
    keyId: data.access_key_id === undefined ? undefined : requireText(data.access_key_id, 'Access Key ID 不能为空'),
    secret: encryptSecret(data.access_key_secret) || undefined,
    endpoint: data.endpoint,
    region: data.region_id,
    is_default: data.is_default === undefined ? undefined : toFlag(data.is_default),
    remark: data.remark,
  };
  // Without a change nothing is written, so `updated_at` stays too. A flag set to false is a
  // change: it arrives here as 0, not as undefined.
  if (Object.values(changes).every((value) => value === undefined)) return unchanged;
  // An undefined value is bound as NULL, and `coalesce` then keeps the column. 0 and an empty
  // remark are not NULL, so they do replace what was there.
  return writeRow(
    `UPDATE matting_providers SET name = coalesce(@name, name), access_key_id = coalesce(@keyId, access_key_id),
       access_key_secret_enc = coalesce(@secret, access_key_secret_enc), endpoint = coalesce(@endpoint, endpoint),
       region_id = coalesce(@region, region_id), is_default = coalesce(@is_default, is_default),
       remark = coalesce(@remark, remark), updated_at = @now
     WHERE id = @id`,
    { id, ...changes },
  );
}

/** Its tasks and their results stay. */
export function deleteProvider(id: string): boolean {
  return getDatabase().prepare('DELETE FROM matting_providers WHERE id = ?').run(id).changes > 0;
}

/** Fails for a secret that another installation has encrypted. */
export function resolveCredentials(id: string): MattingCredentials | null {
  const row = getProvider(id);
  // An unknown ID gives null, which `callService` turns into its own message; a secret that cannot
  // be decrypted throws instead.
  if (!row) return null;
  const { access_key_id, access_key_secret_enc, endpoint, region_id } = row;
  return { access_key_id, access_key_secret: decryptSecret(access_key_secret_enc), endpoint, region_id };
}

export function updateTestResult(id: string, status: 'success' | 'failed', message: string): void {
  getDatabase()
    .prepare(
      `UPDATE matting_providers SET last_test_at = @now, last_test_status = @status, last_test_message = @message,
         updated_at = @now
       WHERE id = @id`,
    )
    .run({ id, status, message: message.slice(0, KEPT_TEST_MESSAGE), now: new Date().toISOString() });
}
