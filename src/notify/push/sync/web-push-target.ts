import { webPushRegistration } from '../service/push-identity.ts';
import type { WebPushSession } from '../session/web-push-session.ts';
import { SERVICE_PUSH_LIMITS } from '../watches/fit-push-watches.ts';
import { type PushBackend, RegisteredClient } from './registered-client.ts';
import type { PushTarget } from './types.ts';
import { activateWebPush, ensureWebPushSubscription } from './web-push-endpoint.ts';

/** For browsers: the push service sends a message to the browser's push server, which wakes the service worker. */
export function webPushTarget(client: PushBackend, getSession: () => WebPushSession): PushTarget {
  const service = new RegisteredClient(client);
  let subscription: PushSubscription | undefined;
  return {
    kind: 'web',
    limits: SERVICE_PUSH_LIMITS,
    async set(subscriptions, isCurrent, gestureSubscription) {
      const session = getSession();
      const found = await ensureWebPushSubscription(session, gestureSubscription, isCurrent);
      if (!found || !isCurrent()) return false;
      subscription = found;
      await service.set(webPushRegistration(found, session.identity), subscriptions);
      return isCurrent();
    },
    clear: () => service.clear(),
    activate: async (prepareConfig, isCurrent) =>
      subscription !== undefined && activateWebPush(subscription, prepareConfig, isCurrent),
  };
}
