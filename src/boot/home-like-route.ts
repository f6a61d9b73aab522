import { parseRoutePath } from '#src/shell/routes/route-path.ts';

/**
 * Pages that are only passed during a launch, or that report themselves when they are complete. Any other page
 * completes the launch as soon as it is shown.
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
