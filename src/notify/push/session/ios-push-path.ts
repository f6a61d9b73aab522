import { PUSH2_PUBKEY, PUSH2_RELAYS } from '#src/core/config/push-service.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import {
  clearIosBadge,
  clearIosPushConfig,
  readIosPushPermission,
  unregisterApnsDevice,
  writeIosPushConfig,
} from '#src/core/native/ios-push.ts';
import { baseLanguage } from '#src/i18n/languages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { findKnownConversations } from '../policy/known-conversations.ts';
import { openOwnKeys } from '../policy/own-keys.ts';
import { policyStreams } from '../policy/policy-streams.ts';
import { loadPushClientKey } from '../service/push-identity.ts';
import { PushServiceClient } from '../service/push-service-client.ts';
import { apnsPushTarget, oneLineErrorText } from '../sync/apns-push-target.ts';
import type { PushInputs, PushPath } from './push-path.ts';

const MESSAGES = messageDescriptorMap({
  noPermission: {
    id: 'push.noPermission',
    defaultMessage: "OSTREL couldn't check its notification permission. Try again.",
  },
  noConfig: {
    id: 'push.noConfig',
    defaultMessage:
      "OSTREL couldn't hand its notification extension the keys it needs, so notifications can't show who a message is from. {reason}",
  },
});

/**
 * Push on iOS. The phone's notification extension creates the text for what Apple's server delivers, and has its own
 * copy of the necessary data.
 */
export function iosPushPath(self: Pubkey, pool: Pick<RelayPool, 'relay'>): PushPath {
  let permission: NotificationPermission = 'default';
  return {
    tag: '[ios-push]',
    async prepare() {
      try {
        permission = await readIosPushPermission();
      } catch (cause) {
        throw new Error(translate(MESSAGES.noPermission), { cause });
      }
      const client = new PushServiceClient({
        servicePubkey: PUSH2_PUBKEY!,
        relays: PUSH2_RELAYS,
        secretKey: await loadPushClientKey(),
        pool,
      });
      return apnsPushTarget(client, (next) => (permission = next));
    },
    async readPermission() {
      permission = await readIosPushPermission().catch(() => permission);
      return { permission, isSubscribed: permission === 'granted' };
    },
    configName: 'the extension config',
    clearsConfigWhenOff: true,
    isConfigReady: ({ configReady }) => configReady,
    collectConfig: async (inputs) => {
      const config = await collectExtensionConfig(self, inputs);
      return () => writeIosPushConfig(config);
    },
    clearConfig: clearIosPushConfig,
    describeConfigFailure: (error) => translate(MESSAGES.noConfig, { reason: oneLineErrorText(error) }),
    async silence() {
      await clearIosPushConfig();
      await unregisterApnsDevice();
    },
    watch(onChange) {
      const onVisible = () => {
        if (document.visibilityState !== 'visible') return;
        void clearIosBadge();
        onChange('look');
      };
      onVisible();
      document.addEventListener('visibilitychange', onVisible);
      return () => document.removeEventListener('visibilitychange', onVisible);
    },
  };
}

/** The order of the members is that of the stored JSON. */
async function collectExtensionConfig(self: Pubkey, { config, locale, mediaPolicy, prefs }: PushInputs) {
  const { dmKnownConversationKeys, dmKnownPeers, dmLevels, dmMutedPeers, tavrine } = config;
  const [knownConversations, keys] = await Promise.all([
    findKnownConversations(self, dmKnownConversationKeys),
    openOwnKeys(),
  ]);
  return {
    policy: prefs.dmRequests,
    directMessages: prefs.directMessages,
    dmLevels,
    self,
    knownPeers: dmKnownPeers,
    knownConversations,
    mutedPeers: dmMutedPeers,
    tavrine: policyStreams(tavrine),
    ...keys,
    mediaPolicy,
    locale: baseLanguage(locale),
  };
}
