import { shareWebOrigin } from '#src/core/config/web-origin.ts';
import { buildRoutePath, parseRoutePath, type AppRoute } from './route-path.ts';

/** The conversation or view itself, without what is open or marked in it. */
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

/** The same place with no message marked; a thread stays open. */
export const stripRouteMessage = (route: AppRoute): AppRoute => ({ ...route, messageId: undefined });

/** A link that works outside the app. */
export const buildShareUrl = (route: AppRoute): string => shareWebOrigin() + buildRoutePath(route);

/** The canonical path of one that leads to a conversation, a group or a channel; null for any other. */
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
