// What changes the keys of a community happens once, however many tabs are open. Three locks that all tabs share see to it.
// Whoever needs several takes them in this order, and none of them twice:
//
//   1. the ban: one ban after another, each to its end, the new root included
//   2. the root: founding the next one, sending it to those who lack it, moving to somebody else's
//   3. the channel keys: a new key for a private channel, or to write with in a restricted one
//
// Whatever is only read and written at once, such as the account's list, has locks of its own, inside of which none of these
// is taken. Who gets a lock may have waited for a tab that was closed in the middle. So it reads again what that one has
// noted, and repeats nothing that is done.
import { channelKeysLock, communityBanLock, communityRootLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { communityNow } from './community-now.ts';
import type { KeyAccess } from './types.ts';

type ListReader = Pick<KeyAccess, 'entryNow' | 'readList'>;
/** `now` is the community with the keys that the account has by then. */
type KeyChange<Result> = (now: Community) => Promise<Result>;

export const withBan = <Result>({ idHex }: Pick<Community, 'idHex'>, ban: () => Promise<Result>): Promise<Result> =>
  withTabLock(communityBanLock(idHex), ban);

export const withRoot = <Result>(access: ListReader, community: Community, change: KeyChange<Result>) =>
  withKeys(communityRootLock(community.idHex), access, community, change);

/** Resolves when no tab changes the root: what one has announced so far is no news. */
export const rootSettled = ({ idHex }: Pick<Community, 'idHex'>): Promise<void> =>
  withTabLock(communityRootLock(idHex), async () => {});

export const withChannelKeys = <Result>(access: ListReader, community: Community, change: KeyChange<Result>) =>
  withKeys(channelKeysLock(community.idHex), access, community, change);

const withKeys = <Result>(
  lock: string,
  access: ListReader,
  community: Community,
  change: KeyChange<Result>,
): Promise<Result> =>
  withTabLock(lock, async () => {
    await access.readList();
    return change(communityNow(access, community.idHex) ?? community);
  });
