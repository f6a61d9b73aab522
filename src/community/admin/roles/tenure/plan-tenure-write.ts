// A member's editions only count while the member has the right to them. Before a member loses that right, this vouches
// for their current editions, so that channels, roles and permissions stay as they are.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { readCategory, readChannel, readTenure } from '#src/community/protocol/editions/edition-contents.ts';
import { EDITION, RANKED_EDITION_KINDS } from '#src/community/protocol/kinds.ts';
import { memberRoles, permissionsAbovePosition } from '#src/community/protocol/roster/member-permissions.ts';
import { holdsAll, PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { permissionsOf } from '#src/community/protocol/roster/role-index.ts';
import { compareRoles } from '#src/community/protocol/roster/role-order.ts';
import {
  MAX_TENURE_HEADS,
  MAX_TENURE_RANKS,
  serializeTenure,
  type TenureRank,
} from '#src/community/protocol/roster/tenure-content.ts';
import type { ControlEdition, Hex64, StreamRumor } from '#src/community/protocol/types.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { idsOf, type RankedEdit, rankedEdition } from '../ranked/ranked-edit.ts';

const REFUSED = messageDescriptor({
  id: 'useModeration.tenureRefused',
  defaultMessage:
    "This would undo decisions this member made that you can't preserve. Try again once the community has fully synced, or ask someone ranked higher.",
});

export const tenureRefusedMessage = (): string => translate(REFUSED);

export type TenurePlan =
  | { readonly kind: 'none' }
  | { readonly kind: 'refuse'; readonly reason: 'incomplete' | 'unsealable' | 'unseen' }
  | { readonly kind: 'write'; readonly rumor: StreamRumor };

export interface TenureOptions {
  /** Vouch for as much as possible instead of refusing. */
  readonly force?: boolean;
  /** The hashes of all editions on the relays. */
  readonly served?: ReadonlySet<Hex64>;
}

const NONE: TenurePlan = { kind: 'none' };

export function planTenureWrite(
  edit: RankedEdit,
  member: Pubkey,
  { force = false, served }: TenureOptions = {},
): TenurePlan {
  const { actor, state } = edit;
  const { headEditions, heads, incomplete, ownerHex, rankedRoster, roster } = state;
  if (!rankedRoster || member === ownerHex || member === actor) return NONE;
  if (incomplete.size > 0 && !force) return { kind: 'refuse', reason: 'incomplete' };
  const roles = memberRoles(roster, member);
  const [best] = roles.toSorted(compareRoles);
  if (best?.rank === undefined) return NONE;
  const decisions = [...headEditions.values()].filter(
    (edition) => edition.author === member && isServed(edition, served),
  );
  if (decisions.length === 0) return NONE;

  const held = permissionsOf(roles);
  const own = actor === ownerHex ? held : permissionsAbovePosition(roster, actor, best.position);
  const maySeal = actor === ownerHex || holdsAll(own, PERMISSIONS.MANAGE_ROLES);
  if (!force && (!maySeal || !holdsAll(own, held) || decisions.length > MAX_TENURE_HEADS)) {
    return { kind: 'refuse', reason: 'unsealable' };
  }
  if (!maySeal) return NONE;

  const entity = idsOf(edit).tenure(member, actor);
  const known = headEditions.get(entity);
  if (heads.has(entity) && !known) return force ? NONE : { kind: 'refuse', reason: 'unseen' };
  const hashes = decisions.toSorted((a, b) => weightOf(a) - weightOf(b)).map(hashOf);
  const entry = { rank: best.rank, permissions: held & own, heads: hashes.slice(0, MAX_TENURE_HEADS) };
  const earlier = ((known && readTenure(known)?.sealed) ?? [])
    .map((sealed) => ({ ...sealed, heads: sealed.heads.filter((hash) => hashes.includes(hash)) }))
    .filter((sealed) => sealed.heads.length > 0);
  if (earlier.some((sealed) => covers(sealed, entry))) return NONE;
  const content = serializeTenure(member, withinLimits([...earlier, entry]));
  return { kind: 'write', rumor: rankedEdition(edit, EDITION.tenure, entity, content) };
}

const hashOf = ({ selfHash }: ControlEdition): Hex64 => bytesToHex(selfHash);

/** Editions in which the member vouched for others only count while the relays have those others. */
function isServed(edition: ControlEdition, served: ReadonlySet<Hex64> | undefined): boolean {
  if (edition.vsk !== EDITION.tenure || !served) return true;
  return (readTenure(edition)?.sealed ?? []).every(({ heads }) => heads.every((hash) => served.has(hash)));
}

/**
 * If there are too many, deletions come first, because otherwise the deleted entities would reappear. Then come
 * editions that determine permissions.
 */
function weightOf(edition: ControlEdition): number {
  const isDeletion =
    (edition.vsk === EDITION.category && readCategory(edition)?.deleted) ||
    (edition.vsk === EDITION.channel && readChannel(edition)?.metadata.deleted);
  if (isDeletion) return 0;
  return RANKED_EDITION_KINDS.has(edition.vsk) ? 1 : 2;
}

const covers = (sealed: TenureRank, { heads, permissions, rank }: TenureRank): boolean =>
  sealed.rank === rank &&
  holdsAll(sealed.permissions, permissions) &&
  heads.every((hash) => sealed.heads.includes(hash));

/** Drops the oldest entries first. */
function withinLimits(entries: readonly TenureRank[]): readonly TenureRank[] {
  const count = entries.reduce((sum, { heads }) => sum + heads.length, 0);
  const fits = entries.length <= MAX_TENURE_RANKS && count <= MAX_TENURE_HEADS;
  return fits ? entries : withinLimits(entries.slice(1));
}
