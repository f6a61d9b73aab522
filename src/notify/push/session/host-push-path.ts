import type { Pubkey } from '#src/core/contracts/ids.ts';
import { isNotificationApiAvailable, notificationPermission } from '../../foreground/foreground-intent.ts';
import type { HostPushApi } from '../host-push.ts';
import { collectWorkerPolicy } from '../policy/collect-worker-policy.ts';
import { clearWorkerPolicy } from '../policy/worker-vault.ts';
import { hostPushTarget } from '../sync/host-push-target.ts';
import { markWebPushDisabled } from '../sync/worker-switch.ts';
import type { PushPath } from './push-path.ts';

/** Push provided by the app that embeds the page. */
export const hostPushPath = (self: Pubkey, api: HostPushApi): PushPath => ({
  tag: '[push]',
  prepare: async () => hostPushTarget(api),
  async readPermission() {
    const isSubscribed = (await api.get()).length > 0;
    const permission = isNotificationApiAvailable() ? notificationPermission() : isSubscribed ? 'granted' : 'default';
    return { permission, isSubscribed };
  },
  configName: 'worker config',
  isConfigReady: () => true,
  collectConfig: (inputs) => collectWorkerPolicy(self, inputs),
  clearConfig: clearWorkerPolicy,
  silence: markWebPushDisabled,
  watch: () => () => {},
});
