import { base64urlnopad } from '@scure/base';
import { sleep } from '#src/core/clock.ts';
import { PUSH2_PUBKEY, PUSH2_RELAYS } from '#src/core/config/push-service.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { collectWorkerPolicy } from '../policy/collect-worker-policy.ts';
import { clearWorkerPolicy } from '../policy/worker-vault.ts';
import { loadPushIdentity } from '../service/push-identity.ts';
import { PushServiceClient } from '../service/push-service-client.ts';
import { hasServerKey, retireWebPushEndpoint, unsubscribe } from '../sync/web-push-endpoint.ts';
import { webPushTarget } from '../sync/web-push-target.ts';
import { webPushPermission } from './browser-permission.ts';
import { notPrepared } from './not-prepared.ts';
import type { PushPath } from './push-path.ts';
import type { WebPushSession } from './web-push-session.ts';

const NO_KEYS = messageDescriptor({
  id: 'push.noKeys',
  defaultMessage: "OSTREL couldn't prepare background notifications in this browser.",
});

/** On the first visit, the worker only starts after loading the whole app once more. In some browsers it never does. */
const WORKER_WAIT_MS = 60_000;

/**
 * Push through the browser, which wakes the service worker. The worker already has what it needs to create the
 * notification.
 */
export function webPushPath(self: Pubkey, pool: Pick<RelayPool, 'relay'>): PushPath {
  let session: WebPushSession | undefined;

  async function openSession(): Promise<WebPushSession> {
    const identity = await loadPushIdentity().catch((cause: unknown) => {
      console.warn('[push] generating the push identity failed:', cause);
      throw new Error(translate(NO_KEYS), { cause });
    });
    try {
      const applicationServerKey = new Uint8Array(base64urlnopad.decode(identity.vapidPublicKey));
      const registration = await Promise.race([navigator.serviceWorker.ready, sleep(WORKER_WAIT_MS)]);
      if (!registration) throw new Error('No service worker has begun');
      const known = await registration.pushManager.getSubscription();
      // The key for this subscription no longer exists.
      if (known && !hasServerKey(known, applicationServerKey)) await unsubscribe(known);
      return { registration, identity, options: { userVisibleOnly: true, applicationServerKey } };
    } catch (cause) {
      throw notPrepared(cause);
    }
  }

  const requireSession = (): WebPushSession => {
    if (!session) throw new Error('Push not ready');
    return session;
  };

  return {
    tag: '[push]',
    async prepare() {
      session = await openSession();
      const client = new PushServiceClient({
        servicePubkey: PUSH2_PUBKEY!,
        relays: PUSH2_RELAYS,
        secretKey: session.identity.secretKey,
        pool,
      });
      return webPushTarget(client, requireSession);
    },
    async readPermission() {
      const { options, registration } = requireSession();
      const [permission, subscription] = await Promise.all([
        webPushPermission(registration, options),
        registration.pushManager.getSubscription(),
      ]);
      return { permission, isSubscribed: subscription !== null };
    },
    async subscribe() {
      const { options, registration } = requireSession();
      return registration.pushManager.subscribe(options);
    },
    configName: 'worker config',
    isConfigReady: () => true,
    collectConfig: (inputs) => collectWorkerPolicy(self, inputs),
    clearConfig: clearWorkerPolicy,
    silence: () => retireWebPushEndpoint(session?.registration),
    watch(onChange) {
      const stop = new AbortController();
      const { signal } = stop;
      const onVisible = () => {
        if (document.visibilityState === 'visible') onChange('look');
      };
      const onMessage = ({ data }: MessageEvent<{ readonly type?: unknown } | null>) => {
        if (data?.type === 'sarvik-push-changed') onChange('register');
      };
      document.addEventListener('visibilitychange', onVisible, { signal });
      // The page may not be looked at for days, but only it can subscribe again.
      window.addEventListener('online', () => onChange('look'), { signal });
      navigator.serviceWorker.addEventListener('message', onMessage, { signal });
      return () => stop.abort();
    },
  };
}
