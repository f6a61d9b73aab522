// Discover shows communities whose invite links have been published there, which means that anyone can open them.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { toHexPubkey } from '#src/core/nostr/nip19.ts';
import { INVITE_PATH, splitInviteLink } from '#src/shell/routes/invite-address.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import type { InviteBundle } from '#src/community/protocol/invites/types.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';

/** In a community's encrypted streams, the same kind has another meaning. Listings are always public events. */
export const DISCOVER_LISTING_KIND = 3314;

export interface DiscoverListing {
  /** The link as published. */
  readonly inviteUrl: string;
  /** Identifies the invite link. */
  readonly linkSigner: Hex64;
  readonly source: NostrEvent;
}

/**
 * Anyone can publish a link again that is already listed. Whether they were allowed to is only known after opening it,
 * so until then each publisher's listing is kept.
 */
export const listingKey = ({ linkSigner, source }: DiscoverListing): string => `${linkSigner} ${source.pubkey}`;

/** Input for `useNostrPublish`. */
export interface ListingRequest {
  readonly kind: number;
  readonly content: string;
  readonly tags: string[][];
}

/** Matches a web address or only its last part. The length limits protect against slow matching of hostile texts. */
const INVITE_LINK = /(?:https?:\/\/\S{1,300}?\/invite\/)?naddr1[a-z0-9]{1,1000}#[\w-]+/gi;

/** The first invite link in the event determines the listing. */
export function listingFromEvent(source: NostrEvent): DiscoverListing | null {
  for (const [inviteUrl] of source.content.matchAll(INVITE_LINK)) {
    const linkSigner = parseInviteLink(inviteUrl)?.linkSigner;
    if (linkSigner) return { inviteUrl, linkSigner, source };
  }
  return null;
}

export function buildListingEvent({ inviteUrl }: { readonly inviteUrl: string }): ListingRequest | null {
  return parseInviteLink(inviteUrl) ? { kind: DISCOVER_LISTING_KIND, content: inviteUrl.trim(), tags: [] } : null;
}

export const buildListingDeletion = (listingIds: readonly string[]): ListingRequest =>
  deletionOf(listingIds, DISCOVER_LISTING_KIND);

export const deletionOf = (ids: readonly string[], kind: number): ListingRequest => ({
  kind: DELETION_KIND,
  content: '',
  tags: [...ids.map((id) => ['e', id]), ['k', String(kind)]],
});

/** Converts an invite link with any host to a path in the app. Returns other texts unchanged. */
export function inviteUrlToPath(text: string): string {
  const { fragment, naddr } = splitInviteLink(text) ?? {};
  return naddr && fragment ? `${INVITE_PATH}${naddr}#${fragment}` : text.trim();
}

export const isCommunityOwnerOrCreator = (
  { creator_npub: creator, owner }: Pick<InviteBundle, 'creator_npub' | 'owner'>,
  pubkey: string,
): boolean => pubkey === owner || (!!creator && toHexPubkey(creator) === pubkey);

/** A deletion only counts for events by the same author. */
export function deletedKeys(deletions: readonly NostrEvent[]): ReadonlySet<string> {
  const pairs = deletions
    .filter(({ kind }) => kind === DELETION_KIND)
    .flatMap(({ pubkey, tags }) => tags.flatMap(([name, id]) => (name === 'e' && id ? [`${pubkey}:${id}`] : [])));
  return new Set(pairs);
}

/**
 * All listings of these links that haven't been deleted, newest first. A link can have several, by different
 * publishers.
 */
export function liveListings(events: readonly NostrEvent[], linkSigners: ReadonlySet<string>): DiscoverListing[] {
  return standingListings(events, events).filter(({ linkSigner }) => linkSigners.has(linkSigner));
}

/** Keeps one listing per invite link and publisher. */
export function newestListings(events: readonly NostrEvent[], deletions: readonly NostrEvent[]): DiscoverListing[] {
  const seen = new Set<string>();
  return standingListings(events, deletions).filter((listing) => {
    const isFirst = !seen.has(listingKey(listing));
    seen.add(listingKey(listing));
    return isFirst;
  });
}

function standingListings(events: readonly NostrEvent[], deletions: readonly NostrEvent[]): DiscoverListing[] {
  const deleted = deletedKeys(deletions);
  const byId = new Map(events.map((event) => [event.id, event]));
  return [...byId.values()]
    .filter(({ id, kind, pubkey }) => kind === DISCOVER_LISTING_KIND && !deleted.has(`${pubkey}:${id}`))
    .toSorted((a, b) => b.created_at - a.created_at)
    .flatMap((event) => listingFromEvent(event) ?? []);
}
