import type { NostrEvent } from '#src/core/contracts/events.ts';
import { deliverEvent } from '#src/core/publish/deliver-event.ts';
import { enqueueOutbox } from '#src/core/publish/outbox.ts';
import { publishToAnyRelay } from '#src/core/relay/publish-to-any-relay.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import type { InviteAccess } from './invite-access.ts';

const RELAY_TIMEOUT_MS = 8_000;

/**
 * Replaces the bundle of a link on all relays where people may look for it. Relays that miss it now get it later.
 * Resolves as soon as one accepts it, and rejects with `message` if none does.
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
  // Concurrent requests to send the same event share the relays' answers.
  void deliverEvent(pool, event, { relays }, RELAY_TIMEOUT_MS);
  await publishToAnyRelay(pool, relays, event, message);
}
