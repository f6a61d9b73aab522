import { EDITION } from '#src/community/protocol/kinds.ts';
import { buildBanListEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { parseStringArray } from '#src/community/protocol/json/strict-json.ts';
import { parseGrant } from '#src/community/protocol/roster/grant-content.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { ControlState, StreamRumor } from '#src/community/protocol/types.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { idsOf, type RankedEdit } from './ranked-edit.ts';
import { refusal } from './refusals.ts';

const kindOf = ({ tags }: StreamRumor) => tagValue(tags, 'vsk');

const ROLE_KINDS: ReadonlySet<string | undefined> = new Set([EDITION.grant, EDITION.role, EDITION.legacyRole]);

export const changesRoles = (rumor: StreamRumor): boolean => ROLE_KINDS.has(kindOf(rumor));

/**
 * A ban only counts while its author ranks above the member. If these changes of roles could end or start a ban, returns
 * the present bans as a list by the actor, who ranks above both. It has to be published first.
 */
export function planKeptBans(edit: RankedEdit, changes: readonly StreamRumor[]): StreamRumor | undefined {
  const { actor, communityId, state } = edit;
  const { banBasis = [], banned, headEditions, heads, ownerHex } = state;
  const ids = idsOf(edit);
  const list = headEditions.get(ids.banList);
  if (!list || list.author === ownerHex || list.author === actor) return undefined;
  const named = parseStringArray(list.content) ?? [];
  // Bans also depend on those who gave their authors the right to ban.
  const sources = [...headEditions.values()].filter(({ vsk }) => ROLE_KINDS.has(vsk));
  const concerned = new Set([...named, ...[list, ...banBasis, ...sources].map(({ author }) => author)]);
  const isRisky = (change: StreamRumor): boolean => {
    if (kindOf(change) === EDITION.grant) return concerned.has(parseGrant(change.content)?.member ?? ownerHex);
    const entity = tagValue(change.tags, 'eid') ?? '';
    return changesRoles(change) && entity !== ids.everyone && heads.has(entity);
  };
  if (!changes.some(isRisky) || !mayBan(edit)) return undefined;
  return buildBanListEdition(communityId, [...banned], nextEditionFields(state, communityId, actor, ids.banList));
}

const mayBan = ({ actor, state }: RankedEdit): boolean =>
  hasCommunityPermission(state.roster, actor, state.ownerHex, PERMISSIONS.BAN);

/** Whether a change of roles could end bans that the actor may not sign anew. Then `checkBansStay` has to allow it. */
export const couldLoseBans = (edit: RankedEdit): boolean => edit.state.banned.size > 0 && !mayBan(edit);

/** `after`: the state that the change would lead to. */
export function checkBansStay({ state }: RankedEdit, after: ControlState): void {
  if ([...state.banned].some((member) => !after.banned.has(member))) throw refusal('endsBan');
}
