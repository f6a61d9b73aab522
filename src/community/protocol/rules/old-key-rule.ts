// People who have had a key can keep writing under it after it was replaced, with any name and date. So what is written
// under old keys is judged by its author.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { GivenRoots } from '../guestbook/given-roots.ts';
import type { Community, ControlState, Epoch, PlainRumor } from '../types.ts';
import { canViewChannel } from './channel-access.ts';

export type Standing =
  | 'counts'
  /** The author is being looked up in the member lists. */
  | 'awaited'
  /**
   * Written after the key had ended, by an author who was given the next key but may not have known it yet. Also
   * protects messages from a founder who backdates the next key to hide them.
   */
  | 'overdue'
  /** No member list that was read so far names the author, or none from after this key. */
  | 'doubtful'
  /** Written after the key had ended, by an author whom no member list names. */
  | 'late';

export type OldKeyRule = (row: Pick<PlainRumor, 'author' | 'createdAt' | 'epoch'>) => Standing;

/** For entries outside of channels, which don't show under which key they were written. */
export const isByMember =
  ({ rootEpoch }: Pick<Community, 'rootEpoch'>, given: GivenRoots | undefined) =>
  ({ author }: Pick<PlainRumor, 'author'>): boolean =>
    rootEpoch === 0n ||
    !given ||
    given.has(author) ||
    (given.isOpen?.(author) === true && given.isAwaited?.(author) !== true && given.isLookupLong?.(author) !== true);

type ChannelRow = Pick<PlainRumor, 'channelIdHex' | 'epoch'>;

/** Returns whether a channel message was written under a key that has been replaced since. */
export function isOldRow({ privateChannels, rootEpoch }: Community): (row: ChannelRow) => boolean {
  const epochs = new Map<string | undefined, Epoch>(privateChannels.map(({ epoch, id }) => [bytesToHex(id), epoch]));
  if ([rootEpoch, ...epochs.values()].every((epoch) => epoch === 0n)) return () => false;
  return ({ channelIdHex, epoch }) => epoch !== undefined && epoch !== (epochs.get(channelIdHex) ?? rootEpoch);
}

export function hasOldRows(community: Community, lists: Iterable<readonly ChannelRow[]>): boolean {
  const isOld = isOldRow(community);
  return [...lists].some((rows) => rows.some(isOld));
}

/** Whether the row was written under an old key, by an author who may be on a member list that hasn't been read yet. */
export const isAuthorOpen = (
  community: Community,
  given: GivenRoots | undefined,
  row: Pick<PlainRumor, 'author' | 'channelIdHex' | 'epoch'>,
): boolean =>
  given?.isOpen !== undefined && !given.has(row.author) && isOldRow(community)(row) && given.isOpen(row.author);

/**
 * Returns the rule for one channel, or `undefined` if it has only had one key. Without `given`, nobody counts as
 * unknown, and only dates determine what is late. `state` shows who was to get the next key of a private channel.
 */
export function oldKeyRule(
  { heldRoots, owner, privateChannels, rootEpoch }: Community,
  channelId: ChannelId,
  given: GivenRoots | undefined,
  state?: Pick<ControlState, 'roster'>,
): OldKeyRule | undefined {
  const channelKey = privateChannels.find(({ id }) => bytesToHex(id) === channelId);
  const present = channelKey?.epoch ?? rootEpoch;
  if (present === 0n) return undefined;
  const ends = new Map((channelKey?.priors ?? heldRoots).map(({ epoch, retiredAt = Infinity }) => [epoch, retiredAt]));
  const endOf = (epoch: Epoch) => (epoch === present ? Infinity : (ends.get(epoch) ?? Infinity));
  /**
   * Until when an author could write. Members who were given a later key could do so until that one was replaced,
   * whichever date its founder claims.
   */
  const lastSecs = (author: Pubkey, epoch: Epoch): number => {
    if (!channelKey) return endOf(given?.get(author) ?? epoch);
    return state && canViewChannel(state.roster, owner, author, channelId) ? Infinity : 0;
  };
  return ({ author, createdAt, epoch = present }) => {
    if (epoch === present) return 'counts';
    const isInTime = createdAt <= endOf(epoch);
    if (!isInTime && createdAt <= lastSecs(author, epoch)) return 'overdue';
    if (isInTime && given?.has(author)) return 'counts';
    const isOpen = !given || given.isOpen?.(author) === true;
    if (isInTime && isOpen && given?.isAwaited?.(author)) return 'awaited';
    if (isInTime) return isOpen && !given?.isLookupLong?.(author) ? 'counts' : 'doubtful';
    return isOpen || !given.has(author) ? 'late' : 'doubtful';
  };
}
