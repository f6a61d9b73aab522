import { createContext } from 'react';
import { buildRoutePath, parseRoutePath } from '#src/shell/routes/route-path.ts';

/** Names for paths within the app. Provided by pages that know some. */
export const RouteLabelContext = createContext<ReadonlyMap<string, string>>(new Map());

const MAX_SEGMENT = 16;
const SHORT_SEGMENT = 10;

/** The path with long ids shortened. */
export const shortRoutePathLabel = (path: string): string =>
  barePath(path)
    .split('/')
    .map((segment) => (segment.length > MAX_SEGMENT ? `${segment.slice(0, SHORT_SEGMENT)}…` : segment))
    .join('/') || path;

/** A branch of a dialog has the dialog's title. */
export function routeLabelOf(labels: ReadonlyMap<string, string>, path: string): string | undefined {
  const known = labels.get(barePath(path));
  const route = known === undefined ? parseRoutePath(barePath(path)) : null;
  if (route?.kind !== 'tavrine' || !route.dialogSource) return known;
  const { communityId, dialogId = '', kind, pane } = route;
  return labels.get(buildRoutePath({ kind, communityId, pane: pane!, dialogId }));
}

const barePath = (path: string): string => path.split(/[?#]/, 1)[0] ?? '';
