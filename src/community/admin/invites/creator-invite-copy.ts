// The device's copy of the account's invite links. It stores a link's secret before the link works, because without the
// secret the link could never be revoked.
import type { QueryClient } from '@tanstack/react-query';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { creatorInviteListCacheKey } from '#src/core/names/kv-prefixes.ts';
import { inviteListLock } from '#src/core/names/locks.ts';
import { INVITE_LISTS_KEY } from '#src/core/names/query-keys.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { isRecord } from '#src/core/shapes.ts';
import { translate } from '#src/i18n/translate.ts';
import {
  emptyCreatorInviteList,
  mergeCreatorInviteLists,
} from '#src/community/protocol/invites/creator-invite-list.ts';
import type { CreatorInviteList } from '#src/community/protocol/invites/types.ts';
import { readSealed, writeSealed } from '#src/community/sync/list/sealed-values.ts';
import { isSameList } from './fold-creator-invites.ts';

export const creatorInviteListKey = (pubkey = '') => [...INVITE_LISTS_KEY, pubkey] as const;

const NOT_SAVED = {
  id: 'useInvites.recoveryNotSaved',
  defaultMessage: "This device couldn't save the list of your invite links.",
};

export interface CreatorInviteListCopy {
  readonly list: CreatorInviteList;
  /** Timestamp of the newest known edition, in seconds. */
  readonly newestCreatedAt: number;
  /** Whether the relays still lack changes from this copy. */
  readonly needsPublish?: true;
}

export interface CopyAccess {
  readonly user: { readonly pubkey: Pubkey };
  readonly queryClient: QueryClient;
}

const EMPTY: CreatorInviteListCopy = { list: emptyCreatorInviteList, newestCreatedAt: 0 };

/** Rejects if there is a copy that can't be decrypted at the moment. */
export async function readInviteCopy(pubkey: Pubkey): Promise<CreatorInviteListCopy> {
  const value = await readSealed(creatorInviteListCacheKey(pubkey));
  return isRecord(value) && isRecord(value.list) ? (value as unknown as CreatorInviteListCopy) : EMPTY;
}

/**
 * Updates the copy and the screens. Rejects if the device couldn't store it. Does nothing if `change` returns the same
 * copy.
 */
export const changeInviteCopy = (
  { queryClient, user }: CopyAccess,
  change: (copy: CreatorInviteListCopy) => CreatorInviteListCopy,
): Promise<CreatorInviteListCopy> =>
  withTabLock(inviteListLock(user.pubkey), async () => {
    const known = await readInviteCopy(user.pubkey);
    const copy = change(known);
    if (copy === known) return copy;
    await writeSealed(creatorInviteListCacheKey(user.pubkey), copy);
    const kept = await readInviteCopy(user.pubkey);
    if (!isSameList(kept.list, copy.list)) throw new Error(translate(NOT_SAVED));
    queryClient.setQueryData(creatorInviteListKey(user.pubkey), copy.list);
    return copy;
  });

/** Adds links and revocations that still have to be published to the relays. */
export const keepInvites = (access: CopyAccess, change: Partial<CreatorInviteList>): Promise<CreatorInviteListCopy> =>
  changeInviteCopy(access, ({ list, newestCreatedAt }) => ({
    list: mergeCreatorInviteLists(list, { ...emptyCreatorInviteList, ...change }),
    newestCreatedAt,
    needsPublish: true,
  }));
