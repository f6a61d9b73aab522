import type { QueryClient } from '@tanstack/react-query';
import type { Hex64 } from '#src/community/protocol/types.ts';
import { removeListingsFromDirectoryCache } from './directory/directory-page.ts';

/** Removes all listings of revoked invite links from the caches, regardless of their publisher. */
export async function forgetRevokedLinks(
  queryClient: QueryClient,
  linkSigners: readonly (Hex64 | undefined)[],
): Promise<void> {
  const revoked = new Set(linkSigners);
  for (const linkSigner of revoked) {
    void queryClient.invalidateQueries({ queryKey: ['discover', 'invite-bundle', linkSigner] });
  }
  await removeListingsFromDirectoryCache(queryClient, ({ linkSigner }) => revoked.has(linkSigner));
}
