// Finds members who attempt changes without permission. The community ignores such changes, so the attempts would
// otherwise go unnoticed.
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { KIND_PERMISSIONS } from '#src/community/protocol/fold/kind-permissions.ts';
import { grantEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { hasCommunityPermission, memberRoles } from '#src/community/protocol/roster/member-permissions.ts';
import type { ControlEdition, ControlState, PlainRumor } from '#src/community/protocol/types.ts';
import { classifyEditionValidity } from '../audit/classify-edition-validity.ts';

/** Number of attempts by edition kind, or `unrecognised` for invalid entries. */
export type Attempts = ReadonlyMap<string, number>;

export interface SuspiciousActor {
  readonly author: Pubkey;
  readonly attempts: Attempts;
  readonly total: number;
  /** In unix seconds. */
  readonly firstAt: number;
  readonly lastAt: number;
  readonly banned: boolean;
}

const UNRECOGNISED = 'unrecognised';
const FLOOD_COUNT = 20;
const FLOOD_SECS = 300;

const LABELS: ReadonlyMap<string, readonly [one: string, many: string]> = new Map([
  [EDITION.metadata, ['community setting change', 'community setting changes']],
  [EDITION.legacyRole, ['role change', 'role changes']],
  [EDITION.channel, ['channel change', 'channel changes']],
  [EDITION.grant, ['permission change', 'permission changes']],
  [EDITION.banList, ['ban', 'bans']],
  [EDITION.inviteLinks, ['invite link change', 'invite link changes']],
  [EDITION.pins, ['pin change', 'pin changes']],
  [UNRECOGNISED, ['unrecognised event', 'unrecognised events']],
]);
/** Other kinds of changes are sometimes rejected for honest members too, such as those who have just lost a role. */
const isWatched = (kind: string): boolean => LABELS.has(kind);

export interface SuspicionOptions {
  /** In unix seconds. Earlier attempts have already been viewed. */
  readonly since?: number;
  /** All rumors among the control entries, including invalid ones. */
  readonly opened?: readonly PlainRumor[];
  /**
   * Ids of the rumors at the current address, if the community had others before. People who were locked out can write
   * to the old ones forever, and needn't be banned again.
   */
  readonly present?: ReadonlySet<string> | undefined;
  /** All editions, if only those at the current address are given. Called only if needed: there can be thousands. */
  readonly all?: () => readonly ControlEdition[];
}

/** Most attempts first. */
export function suspiciousControlActors(
  editions: readonly ControlEdition[],
  state: ControlState,
  communityId: Uint8Array,
  { all = () => editions, opened = [], present, since = 0 }: SuspicionOptions = {},
): SuspiciousActor[] {
  const { banned, ownerHex, roster } = state;
  const cutOffs = new Map<Pubkey, number>();
  /**
   * Ignores attempts from before the last change of the author's permissions, because they may have been allowed then.
   */
  const isRecent = (author: Pubkey, createdAt: number): boolean => {
    if (createdAt <= since) return false;
    let cutOff = cutOffs.get(author);
    if (cutOff === undefined) cutOffs.set(author, (cutOff = lastChangeOf(author, state, communityId)));
    return createdAt > cutOff;
  };
  const isPresent = (id: string) => present?.has(id) !== false;
  const candidates = editions.filter(
    ({ author, createdAt, opened: { rumorId }, vsk }) =>
      createdAt > since &&
      isPresent(rumorId) &&
      isWatched(vsk) &&
      !hasCommunityPermission(roster, author, ownerHex, KIND_PERMISSIONS.get(vsk) ?? 0n) &&
      isRecent(author, createdAt),
  );
  // Only computed if there are candidates, because it takes a while and most communities have none.
  const validity = candidates.length > 0 ? classifyEditionValidity(all(), state) : undefined;
  const dropped = candidates.filter(({ rumorId }) => validity?.get(bytesToHex(rumorId)) === 'dropped');

  const deeds = new Map<Pubkey, Deed[]>();
  const linkChanges = dropped.filter(({ vsk }) => vsk === EDITION.inviteLinks);
  for (const { author, createdAt, vsk } of dropped) {
    if (vsk !== EDITION.inviteLinks) addTo(deeds, author, { kind: vsk, at: createdAt });
  }
  const decoded = new Set(editions.map(({ opened: { rumorId } }) => rumorId));
  const unrecognised = opened.filter(
    ({ author, createdAt, rumorId }) =>
      createdAt > since &&
      isPresent(rumorId) &&
      author !== ownerHex &&
      !decoded.has(rumorId) &&
      isRecent(author, createdAt),
  );
  // Honest apps may write single invalid entries, but not a flood of them.
  addFloods(deeds, UNRECOGNISED, unrecognised, isControlFlood);
  addFloods(deeds, EDITION.inviteLinks, linkChanges, (times) => times.length >= FLOOD_COUNT);
  return [...deeds]
    .map(([author, group]) => actorOf(author, group, banned.has(author)))
    .toSorted((a, b) => b.total - a.total || b.lastAt - a.lastAt);
}

interface Deed {
  readonly kind: string;
  readonly at: number;
}

/** If an author has other attempts, even a single entry counts. */
function addFloods(
  deeds: Map<Pubkey, Deed[]>,
  kind: string,
  entries: readonly { readonly author: Pubkey; readonly createdAt: number }[],
  isFlood: (times: readonly number[]) => boolean,
): void {
  const byAuthor = new Map<Pubkey, number[]>();
  for (const { author, createdAt } of entries) addTo(byAuthor, author, createdAt);
  for (const [author, times] of byAuthor) {
    if (!deeds.has(author) && !isFlood(times)) continue;
    for (const at of times) addTo(deeds, author, { kind, at });
  }
}

function actorOf(author: Pubkey, deeds: readonly Deed[], banned: boolean): SuspiciousActor {
  const attempts = new Map<string, number>();
  for (const { kind } of deeds) attempts.set(kind, (attempts.get(kind) ?? 0) + 1);
  const times = deeds.map(({ at }) => at).toSorted((a, b) => a - b);
  return { author, attempts, total: deeds.length, firstAt: times[0] ?? 0, lastAt: times.at(-1) ?? 0, banned };
}

function lastChangeOf(author: Pubkey, state: ControlState, communityId: Uint8Array): number {
  const { bannedAt, headEditions, roster } = state;
  const entities = [
    bytesToHex(grantEntityId(communityId, hexToBytes(author))),
    ...memberRoles(roster, author).map(({ roleId }) => roleId),
  ];
  const changes = entities.map((entity) => headEditions.get(entity)?.createdAt ?? -Infinity);
  return Math.max(bannedAt.get(author) ?? -Infinity, ...changes);
}

/** Whether 20 of these times, in unix seconds, are within five minutes. */
export function isControlFlood(times: readonly number[]): boolean {
  const sorted = times.toSorted((a, b) => a - b);
  return sorted.some((at, index) => at - (sorted[index - FLOOD_COUNT + 1] ?? -Infinity) <= FLOOD_SECS);
}

/** For example "2 bans, 1 role change". */
export const describeAttempts = (attempts: Attempts): string =>
  [...attempts]
    .toSorted(
      ([a, countA], [b, countB]) =>
        Number(a === UNRECOGNISED) - Number(b === UNRECOGNISED) || countB - countA || (a < b ? -1 : 1),
    )
    .map(([kind, count]) => {
      const [one, many] = LABELS.get(kind) ?? ['action', 'actions'];
      return `${count} ${count === 1 ? one : many}`;
    })
    .join(', ');

function addTo<Value>(lists: Map<Pubkey, Value[]>, key: Pubkey, value: Value): void {
  const list = lists.get(key);
  if (list) list.push(value);
  else lists.set(key, [value]);
}
