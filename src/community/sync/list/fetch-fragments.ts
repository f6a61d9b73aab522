import { DEFAULT_COMMUNITY_RELAYS } from '#src/core/config/relays.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { type FragmentRead, type FragmentSet, readFragmentSet } from './fragment-set.ts';
import { COMMUNITY_LIST_FRAGMENT_KIND, wholeListFilter } from './list-access.ts';
import { type ListPool, queryEachRelay, type RelayAnswers } from '#src/core/relay/query-each-relay.ts';
import { type EventIdsByRelay, eventIdsOf } from './settled-list.ts';
import type { CommunityListFragment } from './types.ts';

const INDEX_BATCH = 64;

export interface FetchedFragments extends FragmentRead {
  /**
   * The fragments on each relay. Relays whose fragments can't be decrypted are left out, and must not be written to.
   */
  readonly readFragsByRelay: ReadonlyMap<RelayUrl, ReadonlyMap<number, CommunityListFragment>>;
  readonly answered: readonly RelayUrl[];
  readonly failed: readonly RelayUrl[];
  readonly eventIds: EventIdsByRelay;
}

/**
 * Reads the account's list from the given relays, the default community relays and the events stored on this device.
 */
export async function fetchCommunityListFragments(
  pool: ListPool,
  user: SignedInUser,
  relays: readonly string[],
  signal?: AbortSignal,
  localEvents: readonly Rumor[] = [],
  onAnswer?: (events: readonly NostrEvent[]) => void,
): Promise<FetchedFragments> {
  const targets = normalizeRelayList([...relays, ...DEFAULT_COMMUNITY_RELAYS]);
  const ownFragments = { kinds: [COMMUNITY_LIST_FRAGMENT_KIND], authors: [user.pubkey] };
  let answers = await queryEachRelay(pool, targets, [wholeListFilter(user.pubkey)], signal, onAnswer);
  let reads = await readAll(answers, localEvents, user);
  const missing = missingIndexes(reads);
  for (let start = 0; start < missing.length; start += INDEX_BATCH) {
    const indexes = missing.slice(start, start + INDEX_BATCH).map(String);
    const filter = { ...ownFragments, '#d': indexes, limit: indexes.length };
    answers = joinAnswers(answers, await queryEachRelay(pool, targets, [filter], signal));
  }
  if (missing.length > 0) reads = await readAll(answers, localEvents, user);

  const { all, byRelay, onRelays } = reads;
  const heldByRelays = onRelays.set;
  const set: FragmentSet | undefined = all.set && {
    ...all.set,
    readFrags: heldByRelays?.readFrags ?? new Map(),
    winningEvents: heldByRelays?.winningEvents ?? new Map(),
  };
  const readable = byRelay.filter(([, read]) => !read.unreadable);
  return {
    ...(set && { set }),
    unreadable: all.unreadable || onRelays.unreadable,
    readFragsByRelay: new Map(readable.map(([url, read]) => [url, read.set?.readFrags ?? new Map()])),
    answered: answers.answered,
    failed: answers.failed,
    eventIds: eventIdsOf(answers),
  };
}

interface Reads {
  readonly all: FragmentRead;
  readonly onRelays: FragmentRead;
  readonly byRelay: readonly (readonly [RelayUrl, FragmentRead])[];
}

/** Concurrently, so that they share the decryption of a fragment even if it fails. */
async function readAll(answers: RelayAnswers, localEvents: readonly Rumor[], user: SignedInUser): Promise<Reads> {
  const [all, onRelays, ...byRelay] = await Promise.all([
    readFragmentSet([...answers.events, ...localEvents], user),
    readFragmentSet(answers.events, user),
    ...Array.from(answers.eventsByRelay.values(), (events) => readFragmentSet(events, user)),
  ]);
  return { all, onRelays, byRelay: answers.answered.map((url, index) => [url, byRelay[index]!]) };
}

/**
 * Relays truncate long answers. Fragments that seem to be missing are requested by index before they count as missing.
 */
function missingIndexes({ all, byRelay, onRelays }: Reads): number[] {
  if (!all.set || all.set.declaredOverflow) return [];
  const copies = byRelay.flatMap(([, { set }]) => (set ? [set.readFrags] : []));
  const isMissing = (index: number): boolean =>
    !onRelays.set?.readFrags.has(index) || copies.some((copy) => !copy.has(index));
  return Array.from({ length: all.set.declared }, (_, index) => index).filter(isMissing);
}

/** A relay only counts as answered if it has answered all requests. */
function joinAnswers(before: RelayAnswers, more: RelayAnswers): RelayAnswers {
  const answered = before.answered.filter((url) => more.eventsByRelay.has(url));
  const eventsByRelay = new Map(
    answered.map((url) => [url, [...before.eventsByRelay.get(url)!, ...more.eventsByRelay.get(url)!]]),
  );
  return {
    events: [...before.events, ...more.events],
    eventsByRelay,
    answered,
    failed: [...before.failed, ...before.answered.filter((url) => !eventsByRelay.has(url))],
  };
}
