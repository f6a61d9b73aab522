import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RequestTurn } from '#src/core/contracts/relay.ts';
import { INVITE_BUNDLE_KIND } from '#src/core/nostr/kinds.ts';
import { newerFirst } from '#src/core/relay/newest-editions.ts';
import { queryRelaySet } from '#src/core/relay/relay-set-query.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';
import { NO_ANSWER } from '#src/community/sync/mail/read-mail.ts';
import { readBundleHead } from '../join/bundle-heads.ts';
import type { InviteAccess } from './invite-access.ts';

const RELAY_TIMEOUT_MS = 8_000;

interface LinkEvents {
  /** By the link's key. */
  readonly newest: ReadonlyMap<string, NostrEvent>;
  /** Whether every relay has answered. */
  readonly isComplete: boolean;
}

/**
 * What the keys of these links have published last. Only that proves that a link was revoked, because another device may
 * have created links that no list has yet. Rejects if no relay answered.
 */
export async function newestLinkEvents(
  { community, pool }: Pick<InviteAccess, 'community' | 'pool'>,
  signers: readonly Hex64[],
  turn?: RequestTurn,
): Promise<LinkEvents> {
  if (signers.length === 0) return { newest: new Map(), isComplete: true };
  const filter = { kinds: [INVITE_BUNDLE_KIND], authors: signers, '#d': [''] };
  const options = { timeoutMs: RELAY_TIMEOUT_MS, turn };
  const { answered, events } = await queryRelaySet(pool, community.relays, [filter], undefined, options);
  if (answered.length === 0) throw new Error(NO_ANSWER);
  const heads = await Promise.all(signers.map(readBundleHead));
  const oldestFirst = [...events, ...heads.flatMap((head) => head ?? [])].toSorted((a, b) => newerFirst(b, a));
  return {
    newest: new Map(oldestFirst.map((event) => [event.pubkey, event])),
    isComplete: answered.length === community.relays.length,
  };
}
