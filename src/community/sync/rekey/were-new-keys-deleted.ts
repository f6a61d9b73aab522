import type { RelayPool } from '#src/core/contracts/relay.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { deriveBaseRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Community } from '#src/community/protocol/types.ts';

const TIMEOUT_MS = 10_000;

/**
 * Whether relays were told to delete an announcement of the next root. People who were locked out do that to hide their
 * ban. For members who were away, they are still staff until the announcement is restored. So check this before an action
 * that can't be undone and relies on the permissions of others. Relays keep deletions, and these can't be deleted.
 */
export async function wereNewKeysDeleted(
  pool: Pick<RelayPool, 'relay'>,
  { id, relays, root, rootEpoch }: Pick<Community, 'id' | 'relays' | 'root' | 'rootEpoch'>,
): Promise<boolean> {
  const { pk } = deriveBaseRekeyPseudonymKey(root, id, rootEpoch + 1n);
  const filter = { kinds: [DELETION_KIND], authors: [pk], limit: 1 };
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  const answers = await Promise.allSettled(relays.map((relay) => pool.relay(relay).query([filter], { signal })));
  return answers.some((answer) => answer.status === 'fulfilled' && answer.value.length > 0);
}
