// Plans permission overwrites of channels and categories, and which channels are synced with their category.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { mayWriteChannelSync } from '#src/community/protocol/roster/may-write-overwrite.ts';
import { serializeChannelSync, serializeOverwrite } from '#src/community/protocol/roster/overwrite-content.ts';
import { positionOf } from '#src/community/protocol/roster/outranks.ts';
import { LOWEST_POSITION, OVERWRITE_PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type {
  ControlState,
  FoldedChannel,
  Hex64,
  PermissionOverwrite,
  StreamRumor,
} from '#src/community/protocol/types.ts';
import {
  idsOf,
  type RankedEdit,
  rankedActor,
  rankedEdition,
  requireRankedRoster,
  requireServedHead,
} from './ranked-edit.ts';
import { refusal } from './refusals.ts';
import { requireRole } from './role-order.ts';

type Target = PermissionOverwrite['target'];

/** `heldPrivateIds`: the private channels that the actor can read. */
export function planSetOverwrite(
  edit: RankedEdit,
  heldPrivateIds: ReadonlySet<Hex64>,
  { allow, deny, scope: anyCaseScope, target }: PermissionOverwrite,
): StreamRumor {
  const { actor, state } = edit;
  const scope = anyCaseScope.toLowerCase();
  requireRankedRoster(state);
  const { isOwner, supports } = rankedActor(state, actor);
  if (((allow | deny) & ~OVERWRITE_PERMISSIONS) !== 0n) throw refusal('notOverwritable');
  if (!liveChannel(state, scope) && !liveCategory(state, scope)) throw refusal('noSuchScope');
  const { overwrites = [], syncs } = state.roster;
  const isUnreadable = ({ channelIdHex, deleted, isPrivate }: FoldedChannel): boolean =>
    isPrivate && !deleted && !heldPrivateIds.has(channelIdHex);
  const concerned = [...state.channels.values()].filter(
    ({ channelIdHex }) => channelIdHex === scope || syncs?.get(channelIdHex) === scope,
  );
  if (concerned.some(isUnreadable)) throw refusal('unkeyedPrivate');
  const position = overwriteTargetPosition(state, target);
  const before = overwrites.find((known) => known.scope === scope && sameOverwriteTarget(known.target, target));
  // Includes permissions that are being revoked.
  const changed = (allow ^ (before?.allow ?? 0n)) | (deny ^ (before?.deny ?? 0n));
  if (!supports(position, allow | deny | changed)) throw refusal('overwriteBits');
  const overwrite = { scope, target, allow, deny };
  const entity = idsOf(edit).overwrite(overwrite);
  if (!isOwner) requireServedHead(state, entity);
  return rankedEdition(edit, EDITION.overwrite, entity, serializeOverwrite(overwrite));
}

/** The actor must rank above this position to change the target's permissions. */
function overwriteTargetPosition(state: ControlState, target: Target): number {
  if (target.kind === 'everyone') return LOWEST_POSITION;
  const id = target.id.toLowerCase();
  if (target.kind === 'role') return requireRole(state, id).position;
  if (id === state.ownerHex) throw refusal('ownerEverywhere');
  return positionOf(state.roster, id as Pubkey);
}

const sameOverwriteTarget = (a: Target, b: Target): boolean =>
  a.kind === 'everyone' || b.kind === 'everyone'
    ? a.kind === b.kind
    : a.kind === b.kind && a.id.toLowerCase() === b.id.toLowerCase();

/** Syncs a channel with a category's permissions, or ends that without `category`. */
export function planSetSync(
  edit: RankedEdit,
  heldPrivateIds: ReadonlySet<Hex64>,
  channelId: ChannelId,
  category?: Hex64,
): StreamRumor {
  const { actor, state } = edit;
  requireRankedRoster(state);
  const { isOwner } = rankedActor(state, actor);
  const channel = liveChannel(state, channelId);
  if (!channel) throw refusal('noSuchChannel');
  if (channel.isPrivate && !heldPrivateIds.has(channelId)) throw refusal('unkeyedPrivate');
  if (category !== undefined && !liveCategory(state, category)) throw refusal('noSuchCategory');
  const scopes = [channelId, category, state.roster.syncs?.get(channelId)].filter((scope) => scope !== undefined);
  if (!mayWriteChannelSync(state.roster, state.ownerHex, actor, scopes, () => 0n)) throw refusal('syncSwaps');
  const entity = idsOf(edit).sync(channelId);
  if (!isOwner) requireServedHead(state, entity);
  return rankedEdition(edit, EDITION.channelSync, entity, serializeChannelSync(channelId, category));
}

function liveChannel({ channels }: ControlState, id: Hex64): FoldedChannel | undefined {
  const channel = channels.get(id);
  return channel?.deleted ? undefined : channel;
}

const liveCategory = ({ categories }: ControlState, id: Hex64): boolean => categories?.get(id)?.deleted === false;
