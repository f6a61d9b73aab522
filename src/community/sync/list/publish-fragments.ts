import { nowSeconds } from '#src/core/clock.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { deliverEvent } from '#src/core/publish/deliver-event.ts';
import { enqueueOutbox } from '#src/core/publish/outbox.ts';
import { translate } from '#src/i18n/translate.ts';
import { deliverDatedNow, redatingBy } from '#src/accounts/lists/own/deliver-dated-now.ts';
import { type FetchedFragments } from './fetch-fragments.ts';
import { LIST_RELAY_TIMEOUT_MS } from '#src/core/relay/query-each-relay.ts';
import { type FragmentSet } from './fragment-set.ts';
import { COMMUNITY_LIST_FRAGMENT_KIND } from './list-access.ts';
import { serializeFragment } from './fragment-text.ts';
import { liveCommunityEntries } from './live-entries.ts';
import { communityListFragments } from './pack-fragments.ts';
import { decodeCommunityListFragments } from './parse-fragment.ts';
import type { CommunityList, CommunityListFragment } from './types.ts';

export const NIP44_UNSUPPORTED = {
  id: 'useCommunityList.nip44Unsupported',
  defaultMessage: "Your way of signing in can't encrypt the list of your communities.",
};
const NO_RELAY_AVAILABLE = {
  id: 'useCommunityList.noRelayAvailable',
  defaultMessage: 'No relay is available for your community list update',
};
const SIGNER_MISMATCH = {
  id: 'useCommunityList.signerMismatch',
  defaultMessage: 'The signer returned a different account',
};

type FragmentCopy = ReadonlyMap<number, CommunityListFragment>;

/** What is known about the relays' copies. Without `readFragsByRelay`, all relays are assumed to have `readFrags`. */
export interface KnownCopies {
  readonly createdAt: ReadonlyMap<number, number>;
  readonly readFrags: FragmentCopy;
  readonly readFragsByRelay?: ReadonlyMap<RelayUrl, FragmentCopy>;
}

const NOTHING_KNOWN: KnownCopies = { createdAt: new Map(), readFrags: new Map() };

export const knownCopiesOf = ({ readFragsByRelay, set }: FetchedFragments): KnownCopies => ({
  ...(set ?? NOTHING_KNOWN),
  readFragsByRelay,
});

/** Whether a copy differs from these fragments, or still has additional ones from a longer list. */
export function fragmentsDiffer(fragments: readonly CommunityListFragment[], copy: FragmentCopy): boolean {
  const indexes = new Set([...fragments.keys(), ...copy.keys()]);
  return [...indexes].some((index) => !isSameFragment(fragmentAt(fragments, index), copy.get(index)));
}

/** Whether a copy that differs from these fragments is the same list, divided into fragments by another version. */
export function isSameListInCopy(fragments: readonly CommunityListFragment[], copy: FragmentCopy): boolean {
  const divided = communityListFragments(decodeCommunityListFragments([...copy.values()]));
  return !fragmentsDiffer(fragments, new Map(divided.entries()));
}

/**
 * Sends each relay the fragments that are missing or different there. Rejected ones are sent again later.
 * Only call this after reading the whole list. Resolves to the newest event, if any was sent.
 */
export async function publishCommunityListFragments(
  pool: RelayPool,
  user: SignedInUser,
  list: CommunityList,
  relays: readonly string[],
  copies: KnownCopies = NOTHING_KNOWN,
): Promise<NostrEvent | undefined> {
  requireNip44(user);
  const urls = normalizeRelayList(relays);
  if (urls.length === 0) throw new Error(translate(NO_RELAY_AVAILABLE));
  const fragments = communityListFragments(list);
  const liveCount = liveCommunityEntries(list).length;
  syncLog(
    'list2',
    `publishing ${fragments.length} fragment(s): ${liveCount} live entries (${list.entries.length - liveCount} retired), ${list.tombstones.length} tombstones`,
  );

  const published: NostrEvent[] = [];
  let skipped = 0;
  for (const index of writingOrder(fragments, copies.createdAt)) {
    const fragment = fragmentAt(fragments, index);
    const targets = urls.filter((url) => needsFragment(url, index, fragment, copies));
    if (targets.length === 0) skipped++;
    else published.push(await publishFragment(pool, user, index, fragment, copies.createdAt.get(index), targets));
  }
  if (skipped > 0) syncLog('list2', `${skipped} fragment(s) skipped — byte-identical to the relay copy`);
  return published.toSorted((a, b) => b.created_at - a.created_at)[0];
}

/** The whole list as signed events, for moving it to other relays. Doesn't publish them. */
export async function signCommunityListFragments(
  user: SignedInUser,
  list: CommunityList,
  set?: FragmentSet,
): Promise<NostrEvent[]> {
  requireNip44(user);
  const fragments = communityListFragments(list);
  const createdAt = set?.createdAt ?? NOTHING_KNOWN.createdAt;
  const indexes = [...new Set([...fragments.keys(), ...createdAt.keys()])].toSorted((a, b) => b - a);
  const events: NostrEvent[] = [];
  for (const index of indexes) {
    events.push(await signFragment(user, index, fragmentAt(fragments, index), createdAt.get(index)));
  }
  return events;
}

/** Fragments beyond the end of the list are empty, to overwrite older ones. */
const fragmentAt = (fragments: readonly CommunityListFragment[], index: number): CommunityListFragment =>
  fragments[index] ?? { frags: fragments.length, entries: [], tombstones: [] };

const isSameFragment = (fragment: CommunityListFragment, copy: CommunityListFragment | undefined): boolean =>
  copy !== undefined && serializeFragment(copy) === serializeFragment(fragment);

/** The first fragment is written last, because readers use the previous edition until it arrives. */
function writingOrder(fragments: readonly CommunityListFragment[], createdAt: ReadonlyMap<number, number>): number[] {
  const outlived = [...createdAt.keys()].filter((index) => index >= fragments.length).toSorted((a, b) => a - b);
  return [...[...fragments.keys()].toReversed(), ...outlived];
}

function needsFragment(
  url: RelayUrl,
  index: number,
  fragment: CommunityListFragment,
  { readFrags, readFragsByRelay }: KnownCopies,
): boolean {
  const copy = readFragsByRelay ? readFragsByRelay.get(url) : readFrags;
  return copy !== undefined && !isSameFragment(fragment, copy.get(index));
}

async function publishFragment(
  pool: RelayPool,
  user: SignedInUser,
  index: number,
  fragment: CommunityListFragment,
  lastCreatedAt: number | undefined,
  targets: readonly RelayUrl[],
): Promise<NostrEvent> {
  const event = await signFragment(user, index, fragment, lastCreatedAt);
  await enqueueOutbox(event, undefined, targets, { inheritPendingTargets: false });
  const { accepted, rejected } = await deliverEvent(pool, event, { relays: targets }, LIST_RELAY_TIMEOUT_MS);
  if (rejected.length > 0) await deliverDatedNow(pool, event, rejected, redatingBy(user, event));
  if (accepted.length === 0) syncLog('list2', `fragment ${index} accepted by no relay — durably queued for retry`);
  else if (rejected.length > 0) {
    syncLog('list2', `fragment ${index} accepted by ${accepted.length} relay(s); ${rejected.length} queued for retry`);
  }
  return event;
}

async function signFragment(
  { pubkey, signer }: SignedInUser,
  index: number,
  fragment: CommunityListFragment,
  lastCreatedAt = 0,
): Promise<NostrEvent> {
  const event = await signer.signEvent({
    kind: COMMUNITY_LIST_FRAGMENT_KIND,
    tags: [['d', String(index)]],
    content: await signer.nip44!.encrypt(pubkey, serializeFragment(fragment)),
    created_at: Math.max(nowSeconds(), lastCreatedAt + 1),
  });
  if (event.pubkey !== pubkey) throw new Error(translate(SIGNER_MISMATCH));
  return event;
}

function requireNip44({ signer }: SignedInUser): void {
  if (!signer.nip44) throw new Error(translate(NIP44_UNSUPPORTED));
}
