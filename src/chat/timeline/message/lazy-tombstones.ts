// Loaded lazily because few conversations need them.
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

export const BannedUserTombstone = lazyPart('page', async () => (await import('./tombstones.tsx')).BannedUserTombstone);
export const HiddenTombstone = lazyPart('page', async () => (await import('./tombstones.tsx')).HiddenTombstone);
