// A channel is moved into a category in two steps: first its own entry changes, then it gets the category's permissions.
// The device notes the move, so that the next page can take the second step if this one closes in between.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { CHANNEL_MOVES_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';
import type { CommunityAccess } from '../community-access.ts';

type Mover = Pick<CommunityAccess, 'community' | 'user'>;

const moves = new KvPrefixMap<Hex64>({ prefix: CHANNEL_MOVES_PREFIX });

// Begins with the account, so that the record is removed with its data.
const prefixOf = ({ community, user }: Mover): string => `${user.pubkey}:${community.idHex}:`;

export const noteMove = (mover: Mover, channelId: ChannelId, categoryId: Hex64): void =>
  moves.set(prefixOf(mover) + channelId, categoryId);
export const forgetMove = (mover: Mover, channelId: ChannelId): void => moves.delete(prefixOf(mover) + channelId);

/** The channels whose move isn't finished, with their new category. */
export async function notedMoves(mover: Mover): Promise<readonly (readonly [ChannelId, Hex64])[]> {
  await moves.ready();
  const prefix = prefixOf(mover);
  return moves.ids().flatMap((key) => {
    const categoryId = key.startsWith(prefix) && moves.get(key);
    return categoryId ? [[key.slice(prefix.length) as ChannelId, categoryId] as const] : [];
  });
}
