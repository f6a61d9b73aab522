import { skipToken, useQuery } from '@tanstack/react-query';
import type { Community } from '#src/community/protocol/types.ts';
import type { RootStanding } from './follow-root.ts';

/** Whether a community has got a new root. */
export const rootRekeyKey = (communityId: string | null, rootEpoch: string) =>
  ['tavrine', 'rekey', communityId, rootEpoch] as const;

/** Whether the community had moved to other keys before this account came in. */
export function useStranded(community: Community | undefined): boolean {
  const standing = useRootStanding(community);
  return standing === 'stranded' || standing === 'dead-end';
}

/** Nothing until `useRootRekeyWatch` has found it out. */
export const useRootStanding = (community: Community | undefined): RootStanding | undefined =>
  useQuery<RootStanding>({
    queryKey: rootRekeyKey(community?.idHex ?? null, String(community?.rootEpoch ?? '')),
    queryFn: skipToken,
  }).data;
