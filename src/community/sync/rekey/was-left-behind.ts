import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { ROOT_SCOPE_HEX } from '#src/community/protocol/blobs/key-blobs.ts';
import { deriveBaseRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import { foldControlFromStore } from '../control/fold-control.ts';
import { communityFromEntry } from '../list/join-material.ts';
import { isCommunityExcluded } from '../list/live-entries.ts';
import type { CommunityListEntry } from '../list/types.ts';
import { findNextRoot } from './adopt-root.ts';
import { keyReaderOf } from './key-reader.ts';
import { readRekeyScopes, storedRekeyChunks } from './read-rekey-scopes.ts';
import { refreshState } from './refresh-state.ts';

/** Whether the community has a new root that this account didn't get, so that another member has to send it. */
export async function wasLeftBehind(
  pool: Pick<RelayPool, 'relay'>,
  user: SignedInUser,
  entry: CommunityListEntry,
): Promise<boolean> {
  const community = communityFromEntry(entry);
  if (!community || isCommunityExcluded(entry)) return true;
  const reader = keyReaderOf(user);
  if (!reader) return false;
  const newEpoch = community.rootEpoch + 1n;
  const keys = [deriveBaseRekeyPseudonymKey(community.root, community.id, newEpoch)];
  const { rows } = await readRekeyScopes(pool, community, [{ keys }]);
  const chunks = await storedRekeyChunks(community, [{ scopeIdHex: ROOT_SCOPE_HEX, newEpoch }], rows);
  if (chunks.length === 0) return false;
  const state = await refreshState(pool, community, await foldControlFromStore(community));
  // It makes no difference here whose root the account was offered.
  const readLater = async () => [];
  const { kind } = await findNextRoot(chunks, community, state, reader, entry.added_at, readLater);
  return kind === 'cut' || kind === 'stranded';
}
