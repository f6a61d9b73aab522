import { parseRoutePath } from '#src/shell/routes/route-path.ts';

/**
 * Pages that a launch passes on its way, or that say themselves when they have all they need. Any other page is the end
 * of a launch as soon as it shows.
 */
export function isHomeLikeRoute(path: string): boolean {
  if (path === '/') return true;
  const route = parseRoutePath(path);
  if (!route) return false;
  switch (route.kind) {
    case 'dm':
      return true;
    case 'tavrine':
      return route.pane === undefined || route.pane === 'all';
    case 'nip29':
      return route.pane === undefined;
  }
}
