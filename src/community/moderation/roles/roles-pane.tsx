import { useCommunityPage } from '#src/community/view/community-page.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { RankedRolesView } from './ranked-roles-view.tsx';

const RolesView = lazyPart('elsewhere', async () => (await import('./legacy/roles-view.tsx')).RolesView);

/** Manages the community's roles. */
export function RolesPane() {
  const { community, control } = useCommunityPage();
  if (!community) return null;
  return control?.rankedRoster ? <RankedRolesView community={community} /> : <RolesView community={community} />;
}
