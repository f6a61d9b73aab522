import type { QueryClient } from '@tanstack/react-query';
import { type AuthorProfile, authorQueryKey } from '#src/core/profiles/author-profile.ts';
import { profileDisplayName } from '#src/shell/ui/people/display-name.ts';

/** By what the device knows already; nothing is fetched. */
export const cachedDisplayName = (queryClient: QueryClient, pubkey: string): string =>
  profileDisplayName(queryClient.getQueryData<AuthorProfile>(authorQueryKey(pubkey))?.metadata, pubkey);
