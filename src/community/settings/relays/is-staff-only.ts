import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { RelayConnection } from '#src/core/relay/relay-connection.ts';
import { signNobodysLogin } from '#src/core/relay/stream-auth.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';

const TIMEOUT_MS = 8_000;

/**
 * Whether a relay hides these entries from members. Some relays show a stream only to sockets that have authenticated
 * with its key, and only staff have the key of the community's entries.
 */
export async function isStaffOnly(url: RelayUrl, entriesPk: Pubkey): Promise<boolean> {
  const connection = new RelayConnection(url, { signAsNobody: (challenge) => signNobodysLogin(challenge, url) });
  try {
    const filter = { kinds: [STREAM_WRAP_KIND], authors: [entriesPk], limit: 1 };
    return (await connection.queryStrict([filter], { timeoutMs: TIMEOUT_MS })).length === 0;
  } catch {
    return false; // A relay that rejects strangers can still accept members.
  } finally {
    void connection.close();
  }
}
