import { shareWebOrigin } from '#src/core/config/web-origin.ts';
import { buildRoutePath, parseRoutePath, type AppRoute } from './route-path.ts';

/** The conversation or view without an open thread or highlighted message. */
function routeBase(route: AppRoute): AppRoute {
  switch (route.kind) {
    case 'tavrine': {
      const { kind, communityId, channelId, pane, dialogId } = route;
      return { kind, communityId, channelId, pane, dialogId };
    }
    case 'dm':
      return { kind: 'dm', peer: route.peer };
    case 'nip29': {
      const { kind, relayUrl, groupId, pane } = route;
      return { kind, relayUrl, groupId, pane };
    }
  }
}

export const buildRouteBasePath = (route: AppRoute): string => buildRoutePath(routeBase(route));

/** The same route without a highlighted message; an open thread is kept. */
export const stripRouteMessage = (route: AppRoute): AppRoute => ({ ...route, messageId: undefined });

/** A URL that also works outside the app. */
export const buildShareUrl = (route: AppRoute): string => shareWebOrigin() + buildRoutePath(route);

/** The canonical form of a path to a conversation, group or channel; null for other paths. */
export function shortcutTargetRoute(path: string): string | null {
  const route = parseRoutePath(path);
  return route && targetOf(route) ? buildRoutePath(route) : null;
}

function targetOf(route: AppRoute): string | undefined {
  switch (route.kind) {
    case 'tavrine':
      return route.channelId;
    case 'dm':
      return route.peer;
    case 'nip29':
      return route.groupId;
  }
}
