// Whoever has had a key can go on writing under it when it is replaced, under any name and with any date. So what stands
// there counts by its author.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { GivenRoots } from '../guestbook/given-roots.ts';
import type { Community, ControlState, Epoch, PlainRumor } from '../types.ts';
import { canViewChannel } from './channel-access.ts';

export type Standing =
  | 'counts'
  /** The author had the next key, but did not know it yet. Or its founder has dated it back, which is to hide nothing. */
  | 'overdue'
  /** No list of members names the author, or none for the time after this key. */
  | 'doubtful'
  /** Written after the key had ended, by somebody whom no list names. */
  | 'late';

export type OldKeyRule = (row: Pick<PlainRumor, 'author' | 'createdAt' | 'epoch'>) => Standing;

/** For what stands beside the channels, where nothing tells the key. */
export const isByMember =
  ({ rootEpoch }: Pick<Community, 'rootEpoch'>, given: GivenRoots | undefined) =>
  ({ author }: Pick<PlainRumor, 'author'>): boolean =>
    rootEpoch === 0n || !given || given.has(author) || given.isOpen?.(author) === true;

/** Whether any of these rows of channels was written under a key that has been replaced since. */
export function hasOldRows(
  { privateChannels, rootEpoch }: Community,
  lists: Iterable<readonly Pick<PlainRumor, 'channelIdHex' | 'epoch'>[]>,
): boolean {
  const own = new Map<string | undefined, Epoch>(privateChannels.map(({ epoch, id }) => [bytesToHex(id), epoch]));
  if ([rootEpoch, ...own.values()].every((epoch) => epoch === 0n)) return false;
  const isOld = ({ channelIdHex, epoch }: Pick<PlainRumor, 'channelIdHex' | 'epoch'>) =>
    epoch !== undefined && epoch !== (own.get(channelIdHex) ?? rootEpoch);
  return [...lists].some((rows) => rows.some(isOld));
}

/** Whether somebody wrote this under an old key who may stand on a list that has not been read. */
export const isAuthorOpen = (
  community: Community,
  given: GivenRoots | undefined,
  row: Pick<PlainRumor, 'author' | 'channelIdHex' | 'epoch'>,
): boolean =>
  given?.isOpen !== undefined && !given.has(row.author) && hasOldRows(community, [[row]]) && given.isOpen(row.author);

/**
 * For one channel; nothing while it has had but one key. Without `given` nobody is a stranger, and only dates tell who is late.
 * Who was to get the next key of a private channel, `state` tells.
 */
export function oldKeyRule(
  { heldRoots, owner, privateChannels, rootEpoch }: Community,
  channelId: ChannelId,
  given: GivenRoots | undefined,
  state?: Pick<ControlState, 'roster'>,
): OldKeyRule | undefined {
  const own = privateChannels.find(({ id }) => bytesToHex(id) === channelId);
  const present = own?.epoch ?? rootEpoch;
  if (present === 0n) return undefined;
  const ends = new Map((own?.priors ?? heldRoots).map(({ epoch, retiredAt = Infinity }) => [epoch, retiredAt]));
  const endOf = (epoch: Epoch) => (epoch === present ? Infinity : (ends.get(epoch) ?? Infinity));
  /** Whoever was given a later key could write until that one was replaced. Its founder's date takes nothing from them. */
  const lastSecs = (author: Pubkey, epoch: Epoch): number => {
    if (!own) return endOf(given?.get(author) ?? epoch);
    return state && canViewChannel(state.roster, owner, author, channelId) ? Infinity : 0;
  };
  return ({ author, createdAt, epoch = present }) => {
    if (epoch === present) return 'counts';
    const isInTime = createdAt <= endOf(epoch);
    if (!isInTime && createdAt <= lastSecs(author, epoch)) return 'overdue';
    if (isInTime && given?.has(author)) return 'counts';
    const isOpen = !given || given.isOpen?.(author) === true;
    if (isInTime) return isOpen ? 'counts' : 'doubtful';
    return isOpen || !given.has(author) ? 'late' : 'doubtful';
  };
}
