// Computes a community's state, such as its name, channels, roles and bans, from the editions that its members have
// written. Every device with the same editions gets the same state.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { perfSample } from '#src/core/debug/performance-timeline.ts';
import { type EditionGroups, filterEditions, groupEditions } from '../editions/edition-groups.ts';
import { linkOf } from '../editions/edition-link.ts';
import { type EntityIds, entityIdsOf } from '../editions/entity-ids-of.ts';
import { isTenureServed } from '../roster/tenure.ts';
import type { ControlEdition, ControlState, EditionFloor, Hex64 } from '../types.ts';
import { foldControlEntities, noteMissing } from './fold-control-entities.ts';
import { isSame, lastFoldOf, type RememberedFold, rememberFold } from './fold-memo.ts';
import type { FoldHints, FoldPass, FoldSource } from './fold-pass.ts';
import { presentEditions } from './present-editions.ts';
import { reachedVersions } from './reached-versions.ts';
import { floorsInNeed, hintsInNeed } from './remembered.ts';

/**
 * `nowMs` is relay time. `floors` and `hints` come from earlier folds. `admittedIds` are the rumors that were carried
 * over to a new root.
 */
export function foldControlState(
  editions: readonly ControlEdition[],
  communityId: Uint8Array,
  owner: Pubkey,
  nowMs: number,
  floors: ReadonlyMap<Hex64, EditionFloor> = new Map(),
  admittedIds?: ReadonlySet<Hex64>,
  hints: FoldHints = {},
): ControlState {
  const start = performance.now();
  const sample = (label: string) => perfSample(label, performance.now() - start, editions.length, 'editions');
  const ids = entityIdsOf(communityId);
  const last = lastFoldOf(ids.community);
  const rumorIds = new Set(editions.map((edition) => linkOf(edition).id));
  const inputs = { owner, rumorIds, floors: new Map(floors), admittedIds: admittedIds && new Set(admittedIds), hints };
  if (last && nowMs < last.untilMs && isSame(last.inputs, inputs)) {
    sample('fold.controlState (memo hit)');
    return last.state;
  }
  const held = regroup(editions, rumorIds, ids, last);
  const reached = reachedVersions(held, nowMs);
  const groups = admittedIds ? presentEditions(reached.groups, admittedIds, hints, ids) : reached.groups;
  const neededFloors = floorsInNeed(floors, groups, admittedIds);
  const neededHints = hintsInNeed(hints, neededFloors, groups, ids, admittedIds);
  const { state, validUntilMs } = foldWithoutBanned({
    ...inputs,
    groups,
    ids,
    floors: neededFloors,
    hints: neededHints,
    nowMs,
  });
  const untilMs = Math.min(validUntilMs, reached.untilMs);
  rememberFold(ids.community, { inputs, groups: held, state, untilMs });
  sample('fold.controlState');
  return state;
}

/** Adds new editions to the groups of the last fold, unless some have been removed since. */
function regroup(
  editions: readonly ControlEdition[],
  rumorIds: ReadonlySet<Hex64>,
  ids: EntityIds,
  last: RememberedFold | undefined,
): EditionGroups {
  const known = last?.inputs.rumorIds;
  if (!known || known.size > rumorIds.size) return groupEditions(editions, ids);
  const added = editions.filter((edition) => !known.has(linkOf(edition).id));
  const isLonger = known.size + new Set(added.map((edition) => linkOf(edition).id)).size === rumorIds.size;
  return isLonger ? groupEditions(added, ids, last.groups) : groupEditions(editions, ids);
}

/** Folds once to find out who is banned, and again without the banned members' editions. */
function foldWithoutBanned(source: FoldSource): Pick<FoldPass, 'state' | 'validUntilMs'> {
  const first = foldControlEntities(source);
  noteMissing(first);
  const { banBasis, bannedAt, incomplete, tenure } = first.state;
  const banned = new Set(first.state.banned);
  banned.delete(source.owner);
  if (!haveWritten(source.groups, banned)) return takeRoles(first, banned);

  const working = filterEditions(
    source.groups,
    ({ author, hash }) => !banned.has(author) || isTenureServed(tenure, author, hash),
  );
  const second = foldControlEntities(source, working, banned);
  // The ban list keeps its head even if its author has been banned since.
  const { banList } = source.ids;
  replaceEntry(second.heads, banList, first.heads.get(banList));
  replaceEntry(second.headEditions, banList, first.headEditions.get(banList));
  return {
    state: { ...second.state, banned, bannedAt, banBasis, incomplete },
    validUntilMs: Math.min(first.validUntilMs, second.validUntilMs),
  };
}

const haveWritten = (groups: EditionGroups, members: ReadonlySet<Pubkey>): boolean =>
  members.size > 0 &&
  [...groups.values()].some((entities) =>
    [...entities.values()].some((links) => links.some(({ author }) => members.has(author))),
  );

/** Fast path: most banned members never wrote any editions, so they only lose their roles. */
function takeRoles({ heads, headEditions, source, state, validUntilMs }: FoldPass, banned: ReadonlySet<Pubkey>) {
  const { rankedRoster, roster } = state;
  const grants = roster.grants.filter(({ member }) => !banned.has(member));
  for (const member of rankedRoster ? banned : []) {
    heads.delete(source.ids.grant(member));
    headEditions.delete(source.ids.grant(member));
  }
  return { state: { ...state, banned, roster: { ...roster, grants } }, validUntilMs };
}

function replaceEntry<Value>(map: Map<Hex64, Value>, key: Hex64, value: Value | undefined): void {
  map.delete(key);
  if (value !== undefined) map.set(key, value);
}
