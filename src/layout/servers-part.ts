import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

/** Used in the rail, and at the bottom of a community's column, where the rail isn't shown. */
export const ServersButton = lazyPart(
  'page',
  async () => (await import('#src/groups/server/servers-button.tsx')).ServersButton,
);
