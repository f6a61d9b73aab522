// Whoever has had a key can go on writing under it when it is replaced, under any name and with any date. So what stands
// there counts by its author.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { GivenRoots } from '../guestbook/given-roots.ts';
import type { Community, ControlState, Epoch, PlainRumor } from '../types.ts';
import { canViewChannel } from './channel-access.ts';

/**
 * `stranger`: no list of members has ever named the author. `late`: the author had no key any more. `overdue`: the author had
 * the next one, but did not know it yet. Or its founder has dated it back, which is to hide nothing.
 */
export type Standing = 'counts' | 'overdue' | 'stranger' | 'late';

export type OldKeyRule = (row: Pick<PlainRumor, 'author' | 'createdAt' | 'epoch'>) => Standing;

/** For what stands beside the channels, where nothing tells the key. Whoever is on no list has no say there. */
export function isByMember(
  { heldRoots, rootEpoch }: Community,
  given: GivenRoots | undefined,
): (entry: Pick<PlainRumor, 'author' | 'createdAt'>) => boolean {
  if (rootEpoch === 0n || !given) return () => true;
  const ends = new Map(heldRoots.map(({ epoch, retiredAt = Infinity }) => [epoch, retiredAt]));
  return ({ author, createdAt }) => {
    const last = given.get(author);
    return last === rootEpoch || (last !== undefined && createdAt <= (ends.get(last) ?? Infinity));
  };
}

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
    if (createdAt > endOf(epoch)) return createdAt > lastSecs(author, epoch) ? 'late' : 'overdue';
    return given && !given.has(author) ? 'stranger' : 'counts';
  };
}
