// Locks for key changes, shared by all tabs, so that each change happens only once. Code that needs several must take
// them in this order, and none of them twice:
//
// 1. the ban: one ban after another, including the new root
// 2. the root: founding the next one, sending it to members who lack it, moving to another member's
// 3. the channel keys: a new key for a private channel, or for writing in a restricted one
//
// Short read-and-write operations, such as on the account's list, have their own locks, inside of which none of these
// may be taken. The previous holder of a lock may have been a tab that was closed in the middle. So after getting a
// lock, read the stored progress again and skip completed steps.
import { channelKeysLock, communityBanLock, communityRootLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { communityNow } from './community-now.ts';
import type { KeyAccess } from './types.ts';

type ListReader = Pick<KeyAccess, 'entryNow' | 'readList'>;
/** `now`: the community with the keys that the account has when the lock is acquired. */
type KeyChange<Result> = (now: Community) => Promise<Result>;

export const withBan = <Result>({ idHex }: Pick<Community, 'idHex'>, ban: () => Promise<Result>): Promise<Result> =>
  withTabLock(communityBanLock(idHex), ban);

export const withRoot = <Result>(access: ListReader, community: Community, change: KeyChange<Result>) =>
  withKeys(communityRootLock(community.idHex), access, community, change);

/** Resolves when no tab is changing the root. Until then, announcements may be incomplete. */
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
