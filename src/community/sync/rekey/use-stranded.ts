import { skipToken, useQuery } from '@tanstack/react-query';
import { rootRekeyKey } from '#src/core/names/upkeep-query-keys.ts';
import type { Community } from '#src/community/protocol/types.ts';
import type { RootStanding } from './follow-root.ts';

/** Whether the community had moved to other keys before this account came in. `useRootRekeyWatch` finds it out. */
export const useStranded = (community: Community | undefined): boolean =>
  useQuery<RootStanding>({
    queryKey: rootRekeyKey(community?.idHex ?? null, String(community?.rootEpoch ?? '')),
    queryFn: skipToken,
  }).data === 'stranded';
