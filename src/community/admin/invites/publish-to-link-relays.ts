import type { NostrEvent } from '#src/core/contracts/events.ts';
import { deliverEvent } from '#src/core/publish/deliver-event.ts';
import { enqueueOutbox } from '#src/core/publish/outbox.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import type { InviteAccess } from './invite-access.ts';

const RELAY_TIMEOUT_MS = 8_000;

/**
 * Replaces what a link leads to, on all relays where somebody may look for it: one that misses it now gets it later. Fails
 * with `message` when none of them takes it.
 */
export async function publishToLinkRelays(
  { community, pool }: Pick<InviteAccess, 'community' | 'pool'>,
  url: string,
  event: NostrEvent,
  message: string,
): Promise<void> {
  const relays = [...new Set([...community.relays, ...(parseInviteLink(url)?.bootstrapRelays ?? [])])];
  if (relays.length === 0) throw new Error(message);
  await enqueueOutbox(event, undefined, relays, { inheritPendingTargets: false });
  const { accepted } = await deliverEvent(pool, event, { relays }, RELAY_TIMEOUT_MS);
  if (accepted.length === 0) throw new Error(message);
}
