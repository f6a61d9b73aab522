// Decrypts the list's fragments and combines them.
import { BoundedMap } from '#src/core/bounded-map.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { newerFirst } from '#src/core/relay/newest-editions.ts';
import { COMMUNITY_LIST_FRAGMENT_KIND, MAX_FRAGMENTS } from './list-access.ts';
import { EMPTY_LIST } from './live-entries.ts';
import { mergeCommunityLists } from './merge-community-lists.ts';
import { decodeCommunityListFragments, parseCommunityListFragment } from './parse-fragment.ts';
import type { CommunityList, CommunityListFragment } from './types.ts';

const MAX_EDITIONS = 32;

/** The newest editions of all fragments, combined. Maps are keyed by fragment index. */
export interface FragmentSet {
  /** Merged from all readable editions. */
  readonly list: CommunityList;
  readonly createdAt: ReadonlyMap<number, number>;
  readonly readFrags: ReadonlyMap<number, CommunityListFragment>;
  readonly winningEvents: ReadonlyMap<number, Rumor>;
  readonly newestEvent: Rumor;
  /** The number of fragments according to the newest one. */
  readonly declared: number;
  /** Whether that number exceeds the limit. */
  readonly declaredOverflow: boolean;
  /** Whether all fragments are available. Otherwise, the list must not be written. */
  readonly complete: boolean;
}

export interface FragmentRead {
  readonly set?: FragmentSet;
  /** Whether any fragment can't be decrypted, so that the list contains more than is known. */
  readonly unreadable: boolean;
}

/**
 * By event id. Every fragment is received from several relays, and a signer may prompt the user for each decryption.
 */
const opened = new BoundedMap<string, Promise<CommunityListFragment>>(1_024);

const clearFragmentDecryptCache = (): void => opened.clear();

export async function readFragmentSet(events: Iterable<Rumor>, user: SignedInUser): Promise<FragmentRead> {
  const editions = editionsByIndex(events, user);
  if (editions.size === 0) return { unreadable: false };
  const found = [...editions.values()].flat();
  const fragments = new Map(
    await Promise.all(
      found.map(async (event) => [event.id, await openFragment(event, user).catch(() => undefined)] as const),
    ),
  );
  let list = EMPTY_LIST;
  for (const event of found.toSorted(newerFirst).toReversed()) {
    const fragment = fragments.get(event.id);
    if (fragment) list = mergeCommunityLists(list, decodeCommunityListFragments([fragment]));
  }
  const winners = Array.from(editions, ([index, [event]]) => ({
    index,
    event: event!,
    fragment: fragments.get(event!.id),
  }));
  const readable = winners.flatMap(({ event, fragment, index }) => (fragment ? [{ event, fragment, index }] : []));
  const unreadable = readable.length < winners.length;
  const [newest] = readable.toSorted(
    (a, b) => b.event.created_at - a.event.created_at || b.fragment.frags - a.fragment.frags,
  );
  if (!newest) {
    syncLog('list2', `${found.length} fragment event(s) fetched, none readable — treating as no news`);
    return { unreadable };
  }

  const saidCount = Math.max(1, newest.fragment.frags);
  const declared = Math.min(saidCount, MAX_FRAGMENTS);
  const declaredOverflow = saidCount > MAX_FRAGMENTS;
  const held = readable.filter(({ index }) => index < declared).length;
  const complete = !declaredOverflow && held === declared;
  if (!complete) {
    syncLog('list2', `INCOMPLETE: hold ${held} of ${declared} fragment(s) — reading, refusing to write`);
  }
  const set: FragmentSet = {
    list,
    createdAt: new Map(readable.map(({ event, index }) => [index, event.created_at])),
    readFrags: new Map(readable.map(({ fragment, index }) => [index, fragment])),
    winningEvents: new Map(readable.map(({ event, index }) => [index, event])),
    newestEvent: newest.event,
    declared,
    declaredOverflow,
    complete,
  };
  return { set, unreadable };
}

/** How many of the expected fragments are available. */
export const heldFragmentCount = ({ declared, readFrags }: FragmentSet): number =>
  [...readFrags.keys()].filter((index) => index < declared).length;

/** The events by fragment index, newest first. */
function editionsByIndex(events: Iterable<Rumor>, user: SignedInUser): Map<number, Rumor[]> {
  const editions = new Map<number, Rumor[]>();
  for (const event of new Map(Array.from(events, (each) => [each.id, each])).values()) {
    const index = event.kind === COMMUNITY_LIST_FRAGMENT_KIND && event.pubkey === user.pubkey && fragmentIndex(event);
    if (index !== false) editions.set(index, [...(editions.get(index) ?? []), event]);
  }
  const newestOf = ([index, found]: [number, Rumor[]]) =>
    [index, found.toSorted(newerFirst).slice(0, MAX_EDITIONS)] as const;
  return new Map([...editions].sort(([a], [b]) => a - b).map(newestOf));
}

function fragmentIndex({ tags }: Rumor): number | false {
  const text = tags.find(([name]) => name === 'd')?.[1] ?? '';
  const index = Number(text);
  return /^\+?\d+$/.test(text) && Number.isSafeInteger(index) && index;
}

function openFragment(event: Rumor, { pubkey, signer }: SignedInUser): Promise<CommunityListFragment> {
  const known = opened.get(event.id);
  if (known) return known;
  registerExitReset('community list fragments', clearFragmentDecryptCache);
  const opening = (async () => {
    if (!signer.nip44) throw new Error('The signer does not decrypt');
    return parseCommunityListFragment(await signer.nip44.decrypt(pubkey, event.content));
  })();
  opened.set(event.id, opening);
  opening.catch((error: unknown) => {
    console.error('Failed to decrypt Tavrine community list fragment:', error);
    // A signer that refused may accept the next time.
    if (opened.get(event.id) === opening) opened.delete(event.id);
  });
  return opening;
}
