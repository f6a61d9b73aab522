import { skipToken, useQuery } from '@tanstack/react-query';
import type { Community } from '#src/community/protocol/types.ts';
import type { RootStanding } from './follow-root.ts';

/** Query key for whether a community has a new root. */
export const rootRekeyKey = (communityId: string | null, rootEpoch: string) =>
  ['tavrine', 'rekey', communityId, rootEpoch] as const;

/** Whether the community had newer keys before this account joined. */
export function useStranded(community: Community | undefined): boolean {
  const standing = useRootStanding(community);
  return standing === 'stranded' || standing === 'dead-end';
}

/** `undefined` until `useRootRekeyWatch` has determined it. */
export const useRootStanding = (community: Community | undefined): RootStanding | undefined =>
  useQuery<RootStanding>({
    queryKey: rootRekeyKey(community?.idHex ?? null, String(community?.rootEpoch ?? '')),
    queryFn: skipToken,
  }).data;
