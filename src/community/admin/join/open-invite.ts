// Loads the bundle of an invite link: first from the relays in the link, then from those of the community, which
// receive new bundles first.
import { nowMs, sleep } from '#src/core/clock.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { RelaySubscriptionClosedError } from '#src/core/contracts/errors.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { verifyEvent } from '#src/core/relay/verify-events.ts';
import { isPrivateHost } from '#src/core/urls/private-host.ts';
import { isRevocationMarker, openInviteBundle } from '#src/community/protocol/invites/bundle-events.ts';
import { revokedInviteError } from '#src/community/protocol/invites/invite-error.ts';
import type { InviteBundle, ParsedInviteLink } from '#src/community/protocol/invites/types.ts';
import { INVITE_BUNDLE_KIND } from '#src/core/nostr/kinds.ts';
import { settleAfterFirstSuccess } from '#src/community/sync/control/settle-after-first-success.ts';
import { readBundleHead, writeBundleHead } from './bundle-heads.ts';
import { InviteNotFoundError, InviteRelaysSilentError } from './join-errors.ts';

type Pool = Pick<RelayPool, 'relay'>;

const RELAY_TIMEOUT_MS = 8_000;
const GRACE_MS = 250;
/** How long the relays in the link are queried before any others. */
const OWN_TURN_MS = 1_500;

export type SecondHopResult = { readonly bundle: InviteBundle } | { readonly revoked: true };

export interface OpenInviteOptions {
  /**
   * If set, the first bundle is returned immediately, and this is called if the community's own relays have a newer
   * one.
   */
  readonly onSecondHop?: (result: SecondHopResult) => void;
}

/**
 * The events that the link's key has published on these relays, newest first. Doesn't wait for slow relays once one has
 * an event. Rejects if none answered.
 */
async function fetchBundleEvents(
  pool: Pool,
  { linkSigner }: Pick<ParsedInviteLink, 'linkSigner'>,
  relays: readonly string[],
): Promise<NostrEvent[]> {
  const filter = { kinds: [INVITE_BUNDLE_KIND], authors: [linkSigner], '#d': [''], limit: 1 };
  const isOfLink = (event: NostrEvent) =>
    event.kind === INVITE_BUNDLE_KIND && event.pubkey === linkSigner && verifyEvent(event);
  const urls = normalizeRelayList(relays);
  let isSilent = urls.length > 0;
  const answers = urls.map(async (url) => {
    const asking = async () => pool.relay(url).query([filter], { signal: AbortSignal.timeout(RELAY_TIMEOUT_MS) });
    const events = await asking().catch((error: unknown) => {
      // Some relays reject guests, and guests never query relays in private networks.
      if (error instanceof RelaySubscriptionClosedError || isPrivateHost(url)) isSilent = false;
      throw error;
    });
    isSilent = false;
    const genuine = events.filter(isOfLink);
    if (genuine.length === 0) throw new Error('this relay has no such invite');
    return genuine;
  });
  const settled = await settleAfterFirstSuccess(answers, GRACE_MS);
  const found = settled.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value : []));
  if (isSilent) throw new InviteRelaysSilentError();
  return found.toSorted((a, b) => b.created_at - a.created_at);
}

/**
 * If the relays in the link have no bundle or don't exist any more, also tries the built-in ones, because the community
 * may have moved.
 */
async function findBundleEvents(
  pool: Pool,
  link: ParsedInviteLink,
  firstRelays: readonly string[],
  fallbackRelays: readonly string[],
): Promise<NostrEvent[]> {
  const asking = fetchBundleEvents(pool, link, firstRelays);
  const others = normalizeRelayList(fallbackRelays).filter((url) => !normalizeRelayList(firstRelays).includes(url));
  if (others.length === 0) return asking;
  const found = asking.then(requireSome);
  const hasFound = await Promise.race([found.then(Boolean, () => false), sleep(OWN_TURN_MS).then(() => false)]);
  if (hasFound) return found;
  // If none has it, the error comes from the relays in the link.
  return Promise.any([found, fetchBundleEvents(pool, link, others).then(requireSome)]).catch(() => asking);
}

function requireSome(events: NostrEvent[]): NostrEvent[] {
  if (events.length === 0) throw new InviteNotFoundError();
  return events;
}

/** Rejects with an `InviteError` if the link is no longer valid, and with other errors if no relay has it. */
export async function openInvite(
  pool: Pool,
  link: ParsedInviteLink,
  fallbackRelays: readonly string[],
  { onSecondHop }: OpenInviteOptions = {},
): Promise<InviteBundle> {
  const firstRelays = link.bootstrapRelays.length > 0 ? link.bootstrapRelays : fallbackRelays;
  const cached = await readBundleHead(link.linkSigner);
  const [newest] = await findBundleEvents(pool, link, firstRelays, fallbackRelays).catch((error: unknown) => {
    if (cached) return [];
    throw error;
  });
  const head = newest && cached ? (cached.created_at > newest.created_at ? cached : newest) : (newest ?? cached);
  if (!head) throw new InviteNotFoundError();
  const keep = () => head !== cached && writeBundleHead(link.linkSigner, head);
  // Stored, so that a relay that missed the revocation can't reopen the link later.
  if (isRevocationMarker(head)) keep();
  const bundle = open(link, head);
  keep();

  const otherRelays = bundle.relays.filter((url) => !firstRelays.includes(url));
  if (otherRelays.length === 0) return bundle;
  const later = findNewer(pool, link, otherRelays, head);
  if (onSecondHop) {
    void later.then((result) => result && onSecondHop(result));
    return bundle;
  }
  const result = await later;
  if (!result) return bundle;
  if ('revoked' in result) throw revokedInviteError();
  return result.bundle;
}

const open = ({ linkSigner, token }: ParsedInviteLink, event: NostrEvent): InviteBundle =>
  openInviteBundle(event, linkSigner, token, nowMs());

/** Never rejects: the bundle already found is sufficient. */
async function findNewer(
  pool: Pool,
  link: ParsedInviteLink,
  relays: readonly string[],
  head: NostrEvent,
): Promise<SecondHopResult | undefined> {
  const [newest] = await fetchBundleEvents(pool, link, relays).catch(() => []);
  if (!newest || newest.created_at <= head.created_at) return undefined;
  try {
    const bundle = open(link, newest);
    writeBundleHead(link.linkSigner, newest);
    return { bundle };
  } catch {
    if (!isRevocationMarker(newest)) return undefined;
    writeBundleHead(link.linkSigner, newest);
    return { revoked: true };
  }
}
