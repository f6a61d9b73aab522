import { isCommunityBlocked, refreshBlocklist } from '#src/core/blocklist/blocklist.ts';
import { nowMs, sleep } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { parsePubkey, type Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { heldControlStreamKeys } from '#src/community/protocol/editions/control-stream-keys.ts';
import { decodeControlEditions } from '#src/community/protocol/editions/opened-editions.ts';
import { foldControlState } from '#src/community/protocol/fold/fold-control-state.ts';
import { isRootVouched } from '#src/community/protocol/fold/root-voucher.ts';
import type { InviteBundle, ParsedInviteLink } from '#src/community/protocol/invites/types.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { Community, ControlEdition, ControlState } from '#src/community/protocol/types.ts';
import { checkDissolved } from '#src/community/sync/control/check-dissolved.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import type { CommunityListEntry } from '#src/community/sync/list/types.ts';
import { openWraps } from '#src/community/sync/control/planes/open-wraps.ts';
import { settleAfterFirstSuccess } from '#src/community/sync/control/settle-after-first-success.ts';
import { askForWraps, PAGE_WRAPS, walkPlanePages } from '#src/community/sync/control/planes/walk-plane-pages.ts';
import { openDoor } from '../invites/open-door.ts';
import {
  BannedFromCommunityError,
  BlockedCommunityError,
  ControlUnreadableError,
  DissolvedCommunityError,
  UnvouchedRootError,
} from './join-errors.ts';

const CONTROL_TIMEOUT_MS = 12_000;
/** How long the other relays may take after the first has sent all it has. Short, because a new user is waiting. */
const GRACE_MS = 2_000;

export async function checkNotBlocked(pool: Pick<RelayPool, 'group'>, communityId: string): Promise<void> {
  await refreshBlocklist(pool);
  if (isCommunityBlocked(communityId)) throw new BlockedCommunityError();
}

export async function checkNotDissolved(
  pool: Pick<RelayPool, 'relay'>,
  { community_id: communityId, owner, relays }: Pick<InviteBundle, 'community_id' | 'owner' | 'relays'>,
  options?: { readonly isGuest: boolean },
): Promise<void> {
  const ownerKey = parsePubkey(owner);
  const dissolvedMs = ownerKey && (await checkDissolved(pool, { communityId, owner: ownerKey, relays }, options));
  if (dissolvedMs !== undefined) throw new DissolvedCommunityError();
}

/**
 * The control entries under an invite's keys, and the state folded from them. Whoever created the keys controls these
 * entries.
 */
export interface InviteEntries {
  /** The community root under which the entries were read. */
  readonly root: Uint8Array;
  readonly editions: readonly ControlEdition[];
  readonly state: ControlState;
}

/** Only uses relays, so that no data of unjoined communities is stored. */
export async function readInviteEntries(pool: Pick<RelayPool, 'relay'>, community: Community): Promise<InviteEntries> {
  const { heldRoots, id, owner, relays, root } = community;
  if (heldRoots.length !== 1) throw new ControlUnreadableError();
  const streamKeys = heldControlStreamKeys(community);
  registerStreamAuthKeys(streamKeys, relays);
  const addresses = streamKeys.map(({ pk }) => pk);
  const wraps = new Map<string, NostrEvent>();
  const onPage = async (page: readonly NostrEvent[]) => {
    for (const wrap of page) wraps.set(wrap.id, wrap);
    return true;
  };
  const controller = new AbortController();
  const reading = settleAfterFirstSuccess(
    relays.map((url) => readControlWraps(pool, url, addresses, onPage)),
    GRACE_MS,
  );
  await Promise.race([reading, sleep(CONTROL_TIMEOUT_MS, controller.signal)]);
  controller.abort();
  // Relays that limit requests may not even have been asked yet.
  if (wraps.size === 0) await reading;
  if (wraps.size === 0) throw new ControlUnreadableError();
  const rumors = await openWraps([...wraps.values()], streamKeys);
  const editions = decodeControlEditions(rumors);
  return { root, editions, state: foldControlState(editions, id, owner, nowMs()) };
}

export function checkNotBanned({ state }: InviteEntries, pubkey: Pubkey): void {
  if (state.banned.has(pubkey)) throw new BannedFromCommunityError();
}

/** The link from the build settings is always trusted. */
export function checkVouched(
  { linkSigner }: Pick<ParsedInviteLink, 'linkSigner'>,
  community: Community,
  { editions, state }: InviteEntries,
): void {
  if (linkSigner !== openDoor() && !isRootVouched(editions, state, community)) throw new UnvouchedRootError();
}

/** Reads a link's entries and checks them like `checkVouched`. Resolves to the entries if it had to read them. */
export async function checkLinkVouched(
  pool: Pick<RelayPool, 'relay'>,
  entry: CommunityListEntry,
  link: Pick<ParsedInviteLink, 'linkSigner'>,
): Promise<InviteEntries | undefined> {
  const community = communityFromEntry(entry);
  // Without valid keys, joining isn't possible anyway.
  if (!community || link.linkSigner === openDoor()) return undefined;
  const entries = await readInviteEntries(pool, community);
  checkVouched(link, community, entries);
  return entries;
}

/** Reads all pages, because the ban list can be among the oldest entries. Rejects if the relay has none. */
async function readControlWraps(
  pool: Pick<RelayPool, 'relay'>,
  url: string,
  authors: readonly string[],
  onPage: (wraps: readonly NostrEvent[]) => Promise<boolean>,
): Promise<void> {
  const relay = pool.relay(url);
  const filter = { kinds: [STREAM_WRAP_KIND], authors, limit: PAGE_WRAPS };
  const firstPage = await askForWraps(relay, [filter]);
  if (firstPage.length === 0) throw new Error('this relay has no entries of the community');
  await walkPlanePages({ relay, url, filter, firstPage, isExhaustive: false, onPage });
}
