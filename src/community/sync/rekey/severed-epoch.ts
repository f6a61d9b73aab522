// An invite link leads to the keys that its creator publishes. People who were locked out may still have old links, so
// links from before the lock-out must not be updated.
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { ROOT_SCOPE_HEX } from '#src/community/protocol/blobs/key-blobs.ts';
import { checkRotation, groupRekeyChunks } from '#src/community/protocol/blobs/rekey-rotation.ts';
import type { RekeyChunk } from '#src/community/protocol/blobs/rekey-rumor.ts';
import { deriveBaseRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Community, Epoch, HeldRoot } from '#src/community/protocol/types.ts';
import { readRekeyScopes, storedRekeyChunks } from './read-rekey-scopes.ts';

/** The latest root epoch that locked anyone out or may have; 0 if there is none. */
export async function findSeveredEpoch(pool: Pick<RelayPool, 'relay'>, community: Community): Promise<Epoch> {
  const { id, rootEpoch } = community;
  const steps = rootSteps(community);
  const wanted = steps.map(({ root }) => ({ scopeIdHex: ROOT_SCOPE_HEX, newEpoch: root.epoch }));
  const known = await storedRekeyChunks(community, wanted);
  const unknown = steps.filter((step) => stepVerdict(known, step) === undefined);
  const keys = unknown.map(({ before, root }) => deriveBaseRekeyPseudonymKey(before.key, id, root.epoch));
  const { rows } = keys.length > 0 ? await readRekeyScopes(pool, community, [{ keys }]) : { rows: [] };
  const chunks = rows.length > 0 ? await storedRekeyChunks(community, wanted, rows) : known;
  for (let epoch = rootEpoch; epoch > 0n; epoch--) {
    const step = steps.find(({ root }) => root.epoch === epoch);
    if (!step || stepVerdict(chunks, step) !== 'harmless') return epoch;
  }
  return 0n;
}

interface RootStep {
  readonly before: HeldRoot;
  readonly root: HeldRoot;
}

/** The root changes for which this account has both roots. */
const rootSteps = ({ heldRoots }: Community): RootStep[] =>
  heldRoots.flatMap((root) => {
    const before = heldRoots.find(({ epoch }) => epoch === root.epoch - 1n);
    return before ? [{ before, root }] : [];
  });

/** `undefined` until the announcement is complete. */
function stepVerdict(chunks: readonly RekeyChunk[], { before, root }: RootStep): 'cut' | 'harmless' | undefined {
  const rotations = groupRekeyChunks(chunks).filter(
    (rotation) =>
      rotation.newEpoch === root.epoch &&
      rotation.rotator === root.refounder &&
      checkRotation(rotation, before.epoch, before.key).ok,
  );
  if (rotations.some(({ severed }) => severed)) return 'cut';
  return rotations.some(({ complete }) => complete) ? 'harmless' : undefined;
}
