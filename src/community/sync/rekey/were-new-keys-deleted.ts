import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { deriveBaseRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Community } from '#src/community/protocol/types.ts';
import type { ReadCommunity } from '../control/planes/plane-scope.ts';
import { relaysToRead } from '../control/planes/site-relays.ts';

const TIMEOUT_MS = 10_000;

/** The addresses at which relays had a deletion. They keep it, so they aren't asked again. */
const found = new Set<Pubkey>();

/**
 * Whether relays were told to delete an announcement of the next root. People who were locked out do that to hide their
 * ban. For members who were away, they are still staff until the announcement is restored. So check this before an action
 * that can't be undone and relies on the permissions of others. Relays keep deletions, and these can't be deleted.
 */
export async function wereNewKeysDeleted(
  pool: Pick<RelayPool, 'relay'>,
  community: ReadCommunity & Pick<Community, 'id'>,
): Promise<boolean> {
  const { id, root, rootEpoch } = community;
  const { pk } = deriveBaseRekeyPseudonymKey(root, id, rootEpoch + 1n);
  if (found.has(pk)) return true;
  const filter = { kinds: [DELETION_KIND], authors: [pk], limit: 1 };
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  const answers = await Promise.allSettled(
    relaysToRead(community).map((relay) => pool.relay(relay).query([filter], { signal })),
  );
  const isFound = answers.some((answer) => answer.status === 'fulfilled' && answer.value.length > 0);
  if (isFound) {
    registerExitReset('deleted announcements', () => found.clear());
    found.add(pk);
  }
  return isFound;
}
