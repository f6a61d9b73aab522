/*
 * Turns a press on a follow button into a change of the follow list. useFollowToggle reads the
 * current state from the follow list query and hands the change to useFollowActions, which runs
 * changeFollow in a mutation. The resulting event is written into the same query's cache, so the
 * state shown here changes without waiting for a refetch. Success ends in a haptic and a toast,
 * failure in a failure toast.
 */
import { useMutation, useQueryClient } from '@tanstack/react-query';
import type { MouseEvent } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { hapticImpact } from '#src/shell/gestures/haptics.ts';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useListAccess } from '../own/use-list-access.ts';
import { changeFollow } from './change-follow.ts';
import { followListPubkeys, type FollowListData } from './follow-list.ts';
import { followListKey, useFollowList } from './use-follow-list.ts';

const MESSAGES = messageDescriptorMap({
  notLoggedIn: { id: 'useFollowActions.notLoggedIn', defaultMessage: 'Not logged in' },
  followed: { id: 'useFollowToggle.followed', defaultMessage: 'Followed' },
  unfollowed: { id: 'useFollowToggle.unfollowed', defaultMessage: 'Unfollowed' },
  failed: { id: 'useFollowToggle.failed', defaultMessage: 'Failed to update follow list' },
});

/** Follows and unfollows users. Changes are made one after another, each based on the newest list. */
function useFollowActions() {
  const access = useListAccess();
  const queryClient = useQueryClient();
  const queryKey = followListKey(access?.user.pubkey);
  // The network mode "always" runs the change even while React Query believes the device is
  // offline; the default mode would pause it.
  const { mutateAsync, isPending } = useMutation({
    networkMode: 'always',
    mutationFn: async ({ pubkey, follows }: { readonly pubkey: string; readonly follows: boolean }) => {
      if (!access) throw new Error(translate(MESSAGES.notLoggedIn));
      await changeFollow(access, { pubkey, follows }, (event) => {
        const data: FollowListData = { event, pubkeys: followListPubkeys(event), wireReady: false };
        queryClient.setQueryData(queryKey, data);
      });
      // The entry written above counts as fresh for the stale time, so it takes an invalidation to
      // make the mounted query ask again. It isn't awaited, so the toast doesn't wait for the
      // refetch.
      void queryClient.invalidateQueries({ queryKey });
    },
  });
  return {
    isPending,
    follow: (pubkey: string) => mutateAsync({ pubkey, follows: true }),
    unfollow: (pubkey: string) => mutateAsync({ pubkey, follows: false }),
  };
}

/** Follows or unfollows a user and shows the result. Users can't follow themselves. */
export function useFollowToggle(pubkey: string) {
  const me = useListAccess()?.user.pubkey;
  // Counts as not following until the list has loaded.
  const isFollowing = useFollowList().data?.pubkeys.includes(pubkey) ?? false;
  const { isPending, follow, unfollow } = useFollowActions();
  const toggle = async (event?: Pick<MouseEvent, 'preventDefault' | 'stopPropagation'>): Promise<void> => {
    event?.preventDefault();
    event?.stopPropagation();
    if (!me) return;
    try {
      // isFollowing is fixed for this render, so the toast below still names the action taken
      // after the cache has flipped.
      await (isFollowing ? unfollow : follow)(pubkey);
      hapticImpact('medium');
      toast({ title: translate(isFollowing ? MESSAGES.unfollowed : MESSAGES.followed) });
    } catch (error) {
      console.error('Follow toggle failed:', error);
      toastFailure(translate(MESSAGES.failed), error);
    }
  };
  return { canToggle: me !== undefined && me !== pubkey, isFollowing, isPending, toggle };
}
