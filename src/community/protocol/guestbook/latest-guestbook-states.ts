// Determines who belongs to a community from the entries in its guestbook. Their order doesn't matter.
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { GUESTBOOK_SNAPSHOT_KIND } from '../kinds.ts';
import type { PlainRumor } from '../types.ts';
import { admittedRumors } from './admitted-rumors.ts';
import { decodeGuestbookEntries, parseSnapshotMembers, parseSnapTag } from './guestbook-entries.ts';
import { compareEntries } from './guestbook-history.ts';
import type { Guestbook, GuestbookContext, GuestbookEntry, GuestbookStates, RefoundSnapshot } from './types.ts';

export function latestGuestbookStates(rumors: readonly PlainRumor[], context: GuestbookContext): GuestbookStates {
  const latest = new Map<Pubkey, GuestbookEntry>();
  /** Members whose latest entry is in a guestbook from before the member list. */
  const elsewhere = new Set<Pubkey>();
  const { refound, since } = newestSnapshot(rumors, context);
  decodeGuestbookEntries(rumors, context, (entry, { streamPk }) => {
    const known = latest.get(entry.pubkey);
    if (known && compareEntries(entry, known) <= 0) return;
    latest.set(entry.pubkey, entry);
    if (streamPk && !since.has(streamPk)) elsewhere.add(entry.pubkey);
    else elsewhere.delete(entry.pubkey);
  });
  if (!refound) return latest;
  const { base, cut, rumorId } = refound;
  for (const [pubkey, { state, ms }] of latest) {
    if (state !== 'join' || base.has(pubkey) || (ms >= cut && !elsewhere.has(pubkey))) continue;
    latest.set(pubkey, { pubkey, state: 'refounded', ms: cut, rumorId, fromSnapshot: true });
  }
  return latest;
}

/** The members who were carried over to the current root; `undefined` until all parts of all snapshots have arrived. */
export const refoundSnapshot = (
  rumors: readonly PlainRumor[],
  context: GuestbookContext,
): RefoundSnapshot | undefined =>
  context.live && snapshotIn(context.live, admittedRumors(rumors, [GUESTBOOK_SNAPSHOT_KIND], context));

/**
 * Until the current root's member list is complete, the newest complete one counts. Otherwise, everybody would be a
 * member who has ever joined under an old key. `since`: the guestbook with that list, and all newer ones.
 */
function newestSnapshot(
  rumors: readonly PlainRumor[],
  context: GuestbookContext,
): { readonly refound?: RefoundSnapshot; readonly since: ReadonlySet<Pubkey> } {
  const { former = [], live } = context;
  const lists = admittedRumors(rumors, [GUESTBOOK_SNAPSHOT_KIND], context);
  const since = new Set<Pubkey>();
  for (const guestbook of live?.refounder ? [live, ...former] : []) {
    since.add(guestbook.pk);
    const refound = snapshotIn(guestbook, lists);
    if (refound) return { refound, since };
  }
  return { since };
}

interface KnownSnapshot {
  readonly parts: readonly PlainRumor[];
  readonly snapshot: RefoundSnapshot | undefined;
}

/** By the first part. A snapshot can list thousands of members and is needed for each new entry. */
const snapshots = new WeakMap<PlainRumor, KnownSnapshot>();

function snapshotIn({ pk, refounder }: Guestbook, lists: readonly PlainRumor[]): RefoundSnapshot | undefined {
  const parts = lists.filter(({ author, streamPk }) => streamPk === pk && author === refounder);
  const [first] = parts;
  if (!first) return undefined;
  const known = snapshots.get(first);
  if (known?.parts.length === parts.length && parts.every((part, at) => part === known.parts[at]))
    return known.snapshot;
  const snapshot = joinParts(parts);
  snapshots.set(first, { parts, snapshot });
  return snapshot;
}

function joinParts(rumors: readonly PlainRumor[]): RefoundSnapshot | undefined {
  const parts = rumors.flatMap((rumor) => {
    const snap = parseSnapTag(rumor.tags);
    return snap ? [{ rumor, ...snap }] : [];
  });
  if (!isWholeList(parts)) return undefined;
  return {
    cut: Math.min(...parts.map(({ rumor }) => rumor.ms)),
    base: new Set(parts.flatMap(({ rumor }) => parseSnapshotMembers(rumor.content))),
    rumorId: parts.map(({ rumor }) => rumor.rumorId).toSorted()[0] as EventId,
  };
}

/** Whether all parts of all snapshots are available. */
export const isWholeList = (parts: readonly NonNullable<ReturnType<typeof parseSnapTag>>[]): boolean =>
  parts.length > 0 &&
  [...new Set(parts.map(({ id }) => id))].every((id) => {
    const group = parts.filter((part) => part.id === id);
    return new Set(group.map(({ part }) => part)).size === Math.max(...group.map(({ count }) => count));
  });

/** Members according to their latest entry, and those who have posted since then. */
export function currentMembers(
  latest: GuestbookStates,
  firstPostedMs: ReadonlyMap<Pubkey, number>,
  banned: ReadonlySet<Pubkey>,
  bannedAtSecs?: ReadonlyMap<Pubkey, number>,
  refound?: RefoundSnapshot,
): Set<Pubkey> {
  const members = new Set<Pubkey>();
  for (const { pubkey, state } of latest.values()) if (state === 'join' && !banned.has(pubkey)) members.add(pubkey);
  for (const [pubkey, postedMs] of firstPostedMs) {
    const bannedAt = bannedAtSecs?.get(pubkey);
    if (banned.has(pubkey) || (bannedAt !== undefined && postedMs <= bannedAt * 1000)) continue;
    // Members who were left out can still write under the old keys until the end of that second.
    const isBefore = refound && postedMs !== 0 && Math.floor(postedMs / 1000) <= Math.floor(refound.cut / 1000);
    if (isBefore && !refound.base.has(pubkey)) continue;
    const entry = latest.get(pubkey);
    if (!entry || entry.state === 'join' || entry.ms < postedMs) members.add(pubkey);
  }
  return members;
}
