import { useQueryClient } from '@tanstack/react-query';
import { followingOfOptions, nip85FollowerCountOptions, useEventSource } from './follow-numbers.ts';
import { profileBadgesOptions } from './profile-badges.ts';

/** For links to a profile, so that its numbers are already loaded when it opens. */
export function usePrefetchProfileStats(): (pubkey: string) => void {
  const queryClient = useQueryClient();
  const source = useEventSource();
  return (pubkey) => {
    const followers = nip85FollowerCountOptions(source, pubkey);
    if (followers.enabled) void queryClient.prefetchQuery(followers);
    void queryClient.prefetchQuery(followingOfOptions(source, pubkey));
    void queryClient.prefetchQuery(profileBadgesOptions(source, pubkey));
  };
}
