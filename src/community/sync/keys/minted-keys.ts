// A rotation that is sent again must carry the same key, or one half of the members takes up the one and the other half
// the other. So a new key is on the device before anyone gets it.
import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { KvStore } from '#src/core/contracts/store.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { mintedKey } from '#src/core/names/kv-prefixes.ts';
import { mintedKeyLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { encodeFolded, parseFoldedJson } from '#src/core/store/folded-json.ts';
import { translate } from '#src/i18n/translate.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import type { Epoch, Hex64 } from '#src/community/protocol/types.ts';
import { ROOT_SCOPE_HEX } from '#src/community/protocol/blobs/key-blobs.ts';

type SecretStore = Pick<KvStore, 'get' | 'set'>;

const ZERO_BYTES = 8;

/** What this page has minted, for tries that follow one whose key could not be stored. */
const minted = new Map<string, Uint8Array>();

/**
 * The key for a rotation of a channel, or of the community's root under `ROOT_SCOPE_HEX`: the same for every try.
 * `store` seals what it keeps. Fails when the device does not keep the key; the rotation must not go out then.
 */
export const mintRekeyKey = (
  store: SecretStore,
  communityIdHex: CommunityId,
  scopeHex: Hex64,
  newEpoch: Epoch,
  prevCommit: Hex64,
  newKey = randomKey32,
): Promise<Uint8Array> => mintOnce(store, mintedKey(communityIdHex, scopeHex, newEpoch, prevCommit), newKey);

/** Of rival keys members keep the one that sorts first. This is it, and still as good as random. */
export const firstSortingKey = (): Uint8Array => randomKey32().fill(0, 0, ZERO_BYTES);

/** The control root that comes with a new root. */
export const mintControlRoot = (
  store: SecretStore,
  communityIdHex: CommunityId,
  newEpoch: Epoch,
  prevCommit: Hex64,
): Promise<Uint8Array> => mintOnce(store, `${mintedKey(communityIdHex, ROOT_SCOPE_HEX, newEpoch, prevCommit)}:control`);

const DEVICE_FULL = { id: 'deviceFull.title', defaultMessage: 'This device is full' };

/** Two tabs may be after the same key. */
const mintOnce = (store: SecretStore, name: string, newKey = randomKey32): Promise<Uint8Array> =>
  withTabLock(mintedKeyLock(name), async () => {
    const kept = await readKey(store, name);
    if (kept) return kept;
    registerExitReset('minted keys', () => minted.clear());
    const key = minted.get(name) ?? newKey();
    minted.set(name, key);
    await store.set(name, encodeFolded(key));
    const stored = await readKey(store, name);
    if (!stored) throw new Error(translate(DEVICE_FULL));
    return stored;
  });

async function readKey(store: SecretStore, name: string): Promise<Uint8Array | undefined> {
  const text = await store.get(name);
  const value = typeof text === 'string' ? parseFoldedJson(text) : undefined;
  return value instanceof Uint8Array && value.length === 32 ? value : undefined;
}
