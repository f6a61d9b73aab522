import type { QueryClient } from '@tanstack/react-query';
import { type AuthorProfile, authorQueryKey } from '#src/core/profiles/author-profile.ts';
import { profileDisplayName } from '#src/shell/ui/people/display-name.ts';

/** Uses only cached profiles, without fetching any. */
export const cachedDisplayName = (queryClient: QueryClient, pubkey: string): string =>
  profileDisplayName(queryClient.getQueryData<AuthorProfile>(authorQueryKey(pubkey))?.metadata, pubkey);
