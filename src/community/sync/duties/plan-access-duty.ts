// Plans who gets, keeps and loses the key of a private channel. Every member's device computes the same plan, and the
// first one carries it out.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { deliveredTo } from '#src/community/protocol/blobs/access-delivery.ts';
import { type RekeyRotation, rotatedTo } from '#src/community/protocol/blobs/rekey-rotation.ts';
import { mayRotateChannels } from '#src/community/protocol/blobs/trusted-rotations.ts';
import { channelPermissions, overwritesOf } from '#src/community/protocol/roster/channel-permissions.ts';
import { memberHasPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { canActOnMember } from '#src/community/protocol/roster/outranks.ts';
import { holdsAll, PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { AccessDelivery, ControlState, Epoch, Roster } from '#src/community/protocol/types.ts';

export interface AccessDutyPlan {
  readonly channelIdHex: ChannelId;
  /** The epoch of the current key, for which the plan was made. */
  readonly epoch: Epoch;
  /** Members who get the key and access to earlier messages. */
  readonly deliver: readonly Pubkey[];
  /** Members who may not read earlier messages, so the channel gets a new key for them. */
  readonly fresh: readonly Pubkey[];
  /** Members who have the key and must lose it. */
  readonly cut: readonly Pubkey[];
}

export interface AccessDutyInput {
  readonly control: ControlState;
  readonly me: Pubkey;
  readonly channelIdHex: ChannelId;
  readonly epoch: Epoch;
  readonly candidates: readonly Pubkey[];
  readonly deliveries: readonly AccessDelivery[];
  /** The complete rotations to this epoch, and those to the previous one. */
  readonly minted: readonly RekeyRotation[];
  readonly prior: readonly RekeyRotation[];
  /** Members to whom this device has already sent keys. */
  readonly handled: ReadonlySet<Pubkey>;
  /** The state before the changes that this run follows up. */
  readonly settledFrom?: ControlState | undefined;
}

export function planAccessDuty(input: AccessDutyInput): AccessDutyPlan | undefined {
  const { candidates, channelIdHex, control, deliveries, epoch, handled, me, minted, prior, settledFrom } = input;
  const { banned, ownerHex, roster } = control;
  const isAdmitted = keyHolders(control, channelIdHex);
  if (!isAdmitted(me)) return undefined;
  const isManager = me === ownerHex || memberHasPermission(roster, me, PERMISSIONS.MANAGE_CHANNELS);
  const waiting = candidates.filter((member) => member !== me && isAdmitted(member) && !handled.has(member));
  if (waiting.length === 0 && !isManager) return undefined;

  const trustedInto = (rotations: readonly RekeyRotation[], newEpoch: Epoch) =>
    rotations.filter((rotation) => rotation.newEpoch === newEpoch && mayRotateChannels(control, rotation.rotator));
  const ownDeliveries = deliveries.filter(
    ({ deliverer, form, scopeIdHex }) => form === 'access' && scopeIdHex === channelIdHex && isAdmitted(deliverer),
  );
  const holderAt = (rotations: readonly RekeyRotation[], newEpoch: Epoch) => {
    const trusted = trustedInto(rotations, newEpoch);
    return {
      isMinted: trusted.length > 0,
      wasRotatedTo: rotatedTo(trusted),
      wasDeliveredTo: deliveredTo(ownDeliveries.filter((delivery) => delivery.newEpoch === newEpoch)),
    };
  };
  const now = holderAt(minted, epoch);
  const before = holderAt(prior, epoch > 0n ? epoch - 1n : 0n);
  // Members may have received a key with an invite, which isn't recorded. That's impossible for a key newer than the
  // change.
  const isRenewed = now.isMinted && epoch > (settledFrom?.channels.get(channelIdHex)?.sealed?.epoch ?? 0n);
  const sawChannel = settledFrom && !isRenewed ? viewersOf(settledFrom, ownerHex, channelIdHex) : () => false;

  const plan = { channelIdHex, epoch, deliver: [], fresh: [], cut: [] };
  if (isManager) {
    const cut = [...new Set([...candidates, ...banned])]
      .filter(
        (member) =>
          member !== me &&
          !isAdmitted(member) &&
          (sawChannel(member) || now.wasRotatedTo(member) || now.wasDeliveredTo(member)) &&
          canActOnMember(roster, me, ownerHex, member, PERMISSIONS.MANAGE_CHANNELS),
      )
      .toSorted();
    if (cut.length > 0) return { ...plan, cut };
  }

  const heldBefore = settledFrom && keyHolders(settledFrom, channelIdHex);
  const needing = waiting.filter((member) => {
    if (now.wasRotatedTo(member) || now.wasDeliveredTo(member)) return false;
    // A member who had the previous key but not this one was left out deliberately, unless they have been readmitted
    // since.
    const isLetInAgain = heldBefore?.(member) === false;
    return !now.isMinted || isLetInAgain || !(before.wasRotatedTo(member) || before.wasDeliveredTo(member));
  });
  const readsHistory = (member: Pubkey) =>
    holdsAll(channelPermissions(roster, ownerHex, member, channelIdHex, true), PERMISSIONS.READ_MESSAGE_HISTORY);
  const deliver = needing.filter(readsHistory);
  const fresh = isManager ? needing.filter((member) => !readsHistory(member)) : [];
  return deliver.length > 0 || fresh.length > 0 ? { ...plan, deliver, fresh } : undefined;
}

/** A member without any roles or rules. */
const ANYBODY = '0'.repeat(64) as Pubkey;
const named = new WeakMap<Roster, ReadonlySet<string>>();

function namedIn(roster: Roster): ReadonlySet<string> {
  const known = named.get(roster);
  if (known) return known;
  const members = new Set<string>([
    ...roster.grants.map(({ member }) => member),
    ...(roster.overwrites ?? []).flatMap(({ target }) => (target.kind === 'member' ? target.id : [])),
    ...(roster.creators?.values() ?? []),
  ]);
  named.set(roster, members);
  return members;
}

/**
 * Determines who can see the channel. All members without their own roles or rules are treated alike, because there can
 * be thousands.
 */
function viewersOf({ roster }: ControlState, ownerHex: Pubkey, channelId: ChannelId): (member: Pubkey) => boolean {
  // Each member's check searches all overwrites, and the other channels can have thousands.
  const ofChannel = { ...roster, overwrites: overwritesOf(roster, channelId) };
  const views = (member: Pubkey) =>
    holdsAll(channelPermissions(ofChannel, ownerHex, member, channelId, true), PERMISSIONS.VIEW_CHANNEL);
  const members = namedIn(roster);
  const doesAnybody = views(ANYBODY);
  return (member) => (member === ownerHex || members.has(member) ? views(member) : doesAnybody);
}

/** Returns a test for whether a member may have the channel's key. */
export function keyHolders(control: ControlState, channelId: ChannelId): (member: Pubkey) => boolean {
  const { banned, ownerHex } = control;
  const views = viewersOf(control, ownerHex, channelId);
  return (member) => member === ownerHex || (!banned.has(member) && views(member));
}

/** The members who get the channel's next key when others are locked out. Always includes the owner. */
export const keepList = (
  control: ControlState,
  channelId: ChannelId,
  me: Pubkey,
  candidates: readonly Pubkey[],
  cut: readonly Pubkey[],
): Pubkey[] =>
  [...new Set([me, control.ownerHex, ...candidates.filter(keyHolders(control, channelId))])].filter(
    (member) => !cut.includes(member),
  );
