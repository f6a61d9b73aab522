import type { HostPushApi } from '../host-push.ts';
import { BASE_PUSH_LIMITS } from '../watches/fit-push-watches.ts';
import type { PushTarget } from './types.ts';
import { enableWorker } from './worker-switch.ts';

/** Push through the app that embeds the page. */
export const hostPushTarget = (api: HostPushApi): PushTarget => ({
  kind: 'napp',
  limits: BASE_PUSH_LIMITS,
  async set(subscriptions, isCurrent) {
    await api.set(subscriptions);
    return isCurrent();
  },
  clear: () => api.set([]),
  async activate(prepareConfig, isCurrent) {
    await prepareConfig(isCurrent);
    return isCurrent() && enableWorker(isCurrent);
  },
});
