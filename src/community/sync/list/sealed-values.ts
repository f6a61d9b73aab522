// Stores derived data of the list encrypted, because it contains keys.
import { secretKv } from '#src/core/vault/secret-kv.ts';
import { encodeFolded, parseFoldedJson } from '#src/core/store/folded-json.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';

/** Rejects if a stored value can't be decrypted at the moment. Callers must not overwrite it then. */
export async function readSealed(key: string): Promise<unknown> {
  const text = await secretKv(getLocalDb().kv).get(key);
  return typeof text === 'string' ? parseFoldedJson(text) : undefined;
}

export const writeSealed = (key: string, value: unknown): Promise<void> =>
  secretKv(getLocalDb().kv).set(key, encodeFolded(value));
