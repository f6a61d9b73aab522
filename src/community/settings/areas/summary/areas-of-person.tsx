import type { ReactNode } from 'react';
import { CONFIGURED_COMMUNITY_ID } from '#src/core/config/build-config.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { hasAnyFacet } from '../facets/member-facets.ts';
import { useMemberAreas } from '../facets/use-member-areas.ts';
import { MemberAreasSummary } from './member-areas-summary.tsx';

interface AreasOfPersonProps {
  readonly pubkey: Pubkey;
  /** Wraps the summary, if there is one. */
  readonly frame?: (summary: ReactNode) => ReactNode;
}

/** What a member of the main community has stated about themselves. */
export function AreasOfPerson({ frame = (summary) => summary, pubkey }: AreasOfPersonProps) {
  const { catalog, facetsOf } = useMemberAreas(useCommunity(CONFIGURED_COMMUNITY_ID));
  const facets = facetsOf(pubkey);
  if (!facets || (!hasAnyFacet(facets) && facets.verified.size === 0)) return null;
  return frame(<MemberAreasSummary facets={facets} catalog={catalog} />);
}
