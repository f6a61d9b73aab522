import { logIosPushStatus, registerApnsDevice, type ApnsDevice } from '#src/core/native/ios-push.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { SERVICE_PUSH_LIMITS } from '../watches/fit-push-watches.ts';
import { type PushBackend, RegisteredClient } from './registered-client.ts';
import type { PushTarget } from './types.ts';

const TOKEN_END = 6;

/** Push through Apple's server, which wakes the phone's notification extension when our push service requests it. */
export function apnsPushTarget(
  client: PushBackend,
  onPermission: (permission: NotificationPermission) => void,
): PushTarget {
  const service = new RegisteredClient(client);
  return {
    kind: 'apns',
    limits: SERVICE_PUSH_LIMITS,
    async set(subscriptions, isCurrent) {
      const { environment, token, topic } = await registerDevice(onPermission);
      if (!isCurrent()) return false;
      const label = `env=${environment} token=…${token.slice(-TOKEN_END)}`;
      try {
        await service.set({ method: 'apn', token, topic, environment }, subscriptions);
      } catch (error) {
        await logIosPushStatus(`FAILED ${label} — ${oneLineErrorText(error)}`);
        throw error;
      }
      await logIosPushStatus(`ok ${subscriptions.length} subs ${label}`);
      return isCurrent();
    },
    clear: () => service.clear(),
    async activate(prepareConfig, isCurrent) {
      await prepareConfig(isCurrent);
      return isCurrent();
    },
  };
}

async function registerDevice(onPermission: (permission: NotificationPermission) => void) {
  const device: ApnsDevice = await registerApnsDevice();
  const { bundleId: topic, environment = 'production', error, granted, token } = device;
  if (!granted) {
    onPermission('denied');
    throw new Error('Notification permission not granted');
  }
  if (!token || !topic) throw new Error(error || 'APNs returned no device token');
  onPermission('granted');
  return { environment, token, topic };
}

export const oneLineErrorText = (error: unknown): string => reasonOf(error).replace(/\s+/g, ' ').trim();
