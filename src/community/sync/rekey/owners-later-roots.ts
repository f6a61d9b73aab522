import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { rootRekeyScope } from '#src/core/names/kv-prefixes.ts';
import { ROOT_SCOPE_HEX } from '#src/community/protocol/blobs/key-blobs.ts';
import { checkRotation, groupRekeyChunks, type RekeyRotation } from '#src/community/protocol/blobs/rekey-rotation.ts';
import type { RekeyChunk } from '#src/community/protocol/blobs/rekey-rumor.ts';
import type { EpochKey } from '#src/community/protocol/blobs/trusted-rotations.ts';
import { rootNameOf } from '#src/community/protocol/keys/root-name.ts';
import { deriveBaseRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { isServed, openRootKey } from './adopt-root.ts';
import type { KeyReader } from './key-reader.ts';
import { readRekeyScopes, storedRekeyChunks } from './read-rekey-scopes.ts';

/**
 * Reads which roots the owner has founded after the one that `chunks` announce. A member who missed several can be
 * offered a rival of the first one by somebody whom the owner has only locked out of a later one. Rejects if that can't
 * be found out now: the next check tries again.
 */
export async function ownersLaterRoots(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  chunks: readonly RekeyChunk[],
  from: EpochKey,
  reader: KeyReader,
  signal: AbortSignal | undefined,
): Promise<readonly RekeyRotation[]> {
  const { id, idHex, owner } = community;
  const next = (announced: readonly RekeyChunk[], { epoch, key }: EpochKey) =>
    groupRekeyChunks(
      announced.filter(({ rotator, scopeHex }) => rotator === owner && scopeHex === ROOT_SCOPE_HEX),
    ).find(
      (rotation) => rotation.complete && checkRotation(rotation, epoch, key).ok && isServed(rotation, reader.pubkey),
    );
  const later: RekeyRotation[] = [];
  for (let found = next(chunks, from); found;) {
    const key = (await openRootKey(found, id, reader))?.newRoot;
    if (!key) throw new Error("The owner's next root can't be read now.");
    const epoch = found.newEpoch;
    const newEpoch = epoch + 1n;
    const scope = {
      cursorAt: (relay: RelayUrl) => rootRekeyScope(idHex, rootNameOf({ root: key, rootEpoch: epoch }), relay),
      keys: [deriveBaseRekeyPseudonymKey(key, id, newEpoch)],
    };
    const { rows, wholeRelays } = await readRekeyScopes(pool, community, [scope], signal);
    signal?.throwIfAborted();
    if (wholeRelays.length === 0) throw new Error('No relay has returned everything.');
    found = next(await storedRekeyChunks(community, [{ scopeIdHex: ROOT_SCOPE_HEX, newEpoch }], rows), { epoch, key });
    if (found) later.push(found);
  }
  return later;
}
