// Each key change writes all members into a new guestbook, so the current one names nearly everybody. Guestbooks of
// former roots are only read to look up people whom no newer one names.
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { Listeners } from '#src/core/listeners.ts';
import { formerGuestbooksKey } from '#src/core/names/kv-prefixes.ts';
import { readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { isDatabaseLost } from '#src/core/store/new-database.ts';
import type { GivenRoots } from '#src/community/protocol/guestbook/given-roots.ts';
import { rootNameOf } from '#src/community/protocol/keys/root-name.ts';
import type { Community, Epoch, HeldRoot } from '#src/community/protocol/types.ts';
import { type HeldAuthors, holdBack, isHeld, isLookupLong, releaseAuthors } from './held-authors.ts';

const MAX_TRIES = 3;

/** The names of the roots whose guestbooks this device has read. */
const read = new Map<CommunityId, ReadonlySet<string>>();
const loads = new Map<CommunityId, Promise<void>>();
const asked = new Map<CommunityId, Set<Pubkey>>();
/** How often each list was read that is incomplete on the relays that answer. */
const tries = new Map<string, number>();
/** Communities in which the last search for a member has failed. */
const stuck = new Set<CommunityId>();
const reads = new Listeners();
const questions = new Listeners<[CommunityId]>();

const nameOfHeldRoot = ({ epoch, key }: Pick<HeldRoot, 'epoch' | 'key'>) => rootNameOf({ root: key, rootEpoch: epoch });

/** The former roots whose guestbooks haven't been read yet, newest first. */
export function unreadFormerRoots(community: Community): readonly HeldRoot[] {
  const known = read.get(community.idHex);
  return community.heldRoots
    .filter((held) => held.epoch !== community.rootEpoch && !known?.has(nameOfHeldRoot(held)))
    .toSorted((a, b) => Number(b.epoch - a.epoch));
}

/** The newest root whose member list hasn't been read yet. The first root has none. */
export const newestUnreadList = (community: Community): Epoch | undefined =>
  unreadFormerRoots(community).find(({ epoch }) => epoch > 0n)?.epoch;

/**
 * What is known from the lists that have been read. Until all have been, nobody counts as unknown, and asking for a
 * person starts a search. `held`: for screens, which wait a moment for its result.
 */
export const givenSoFar = (
  community: Community,
  given: GivenRoots | undefined,
  newestUnread = newestUnreadList(community),
  held?: HeldAuthors,
): GivenRoots | undefined =>
  !given || newestUnread === undefined
    ? given
    : {
        get: (member) => given.get(member),
        has: (member) => given.has(member),
        isOpen(member) {
          // An older list may have been read while its root was the current one.
          if (isListedAfter(given, member, newestUnread)) return false;
          askFor(community.idHex, member);
          return true;
        },
        ...(held && {
          isAwaited: (member) => isHeld(held, member),
          isLookupLong: (member) => isLookupLong(held, member),
        }),
      };

/** Whether neither the list of this root nor an older one can add anything about the person. */
export const isListedAfter = (given: GivenRoots, member: Pubkey, epoch: Epoch): boolean =>
  (given.get(member) ?? -1n) > epoch;

function askFor(idHex: CommunityId, member: Pubkey): void {
  registerExitReset('former guestbooks', resetFormerGuestbooks);
  holdBack(idHex, member, !isSearchStuck(idHex));
  const members = askedMembers(idHex);
  if (members.has(member)) return;
  members.add(member);
  questions.notify(idHex);
}

/** The people who still have to be looked up. The search removes them. */
export function askedMembers(idHex: CommunityId): Set<Pubkey> {
  const members = asked.get(idHex) ?? new Set();
  asked.set(idHex, members);
  return members;
}

/** Called when another person has to be looked up. */
export const subscribeAskedMembers = (listener: (idHex: CommunityId) => void): Release => questions.subscribe(listener);

/** Called when a guestbook has been read, or turns out to have been read before. */
export const subscribeFormerGuestbooks = (listener: () => void): Release => reads.subscribe(listener);

/** Resolves when it is known which guestbooks this device has read before. */
export function formerGuestbooksReady(idHex: CommunityId): Promise<void> {
  const loading =
    loads.get(idHex) ??
    readFolded<readonly string[]>(formerGuestbooksKey(idHex)).then((names) => add(idHex, names ?? []));
  loads.set(idHex, loading);
  return loading;
}

/**
 * Counts the attempts to read a list. The rest of it may have been on a relay that is gone for good, so after some
 * attempts the list counts as read.
 */
export function mayListBeLost(root: HeldRoot): boolean {
  registerExitReset('former guestbooks', resetFormerGuestbooks);
  const name = nameOfHeldRoot(root);
  const count = (tries.get(name) ?? 0) + 1;
  tries.set(name, count);
  return count >= MAX_TRIES;
}

/** Whether the last search failed. Callers that can't wait for a result then decide by dates. */
export const isSearchStuck = (idHex: CommunityId): boolean => stuck.has(idHex);

export function noteSearch(idHex: CommunityId, isDone: boolean): void {
  registerExitReset('former guestbooks', resetFormerGuestbooks);
  if (isDone) return void stuck.delete(idHex);
  stuck.add(idHex);
  releaseAuthors(idHex);
}

type RootKey = Pick<HeldRoot, 'epoch' | 'key'>;

export const isGuestbookRead = (idHex: CommunityId, root: RootKey): boolean =>
  read.get(idHex)?.has(nameOfHeldRoot(root)) === true;

export async function noteReadGuestbook(idHex: CommunityId, root: RootKey): Promise<void> {
  if (isGuestbookRead(idHex, root)) return;
  const name = nameOfHeldRoot(root);
  await formerGuestbooksReady(idHex);
  // Another tab may have read other guestbooks.
  add(idHex, [name, ...((await readFolded<readonly string[]>(formerGuestbooksKey(idHex))) ?? [])]);
  if (!isDatabaseLost()) await writeFolded(formerGuestbooksKey(idHex), [...(read.get(idHex) ?? [])]);
}

function add(idHex: CommunityId, names: readonly string[]): void {
  registerExitReset('former guestbooks', resetFormerGuestbooks);
  read.set(idHex, new Set([...(read.get(idHex) ?? []), ...names]));
  reads.notify();
}

function resetFormerGuestbooks(): void {
  for (const known of [read, loads, asked, tries, stuck]) known.clear();
  reads.notify();
}
