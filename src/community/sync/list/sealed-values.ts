// What the device keeps of the list is full of keys, so it lies sealed where other derived values lie open.
import { secretKv } from '#src/core/vault/secret-kv.ts';
import { encodeFolded, parseFoldedJson } from '#src/core/store/folded-json.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';

/** Fails when the device keeps a value but doesn't give it out now; nobody may write over it then. */
export async function readSealed(key: string): Promise<unknown> {
  const text = await secretKv(getLocalDb().kv).get(key);
  return typeof text === 'string' ? parseFoldedJson(text) : undefined;
}

export const writeSealed = (key: string, value: unknown): Promise<void> =>
  secretKv(getLocalDb().kv).set(key, encodeFolded(value));
