import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

/** In the rail, and at the foot of a community's column, beside which there is no rail. */
export const ServersButton = lazyPart(
  'page',
  async () => (await import('#src/groups/server/servers-button.tsx')).ServersButton,
);
