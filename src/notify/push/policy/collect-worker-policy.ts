import { blocklistAuthors } from '#src/core/blocklist/blocklist.ts';
import { clockOffsetMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { relayTimeSettled } from '#src/core/relay/relay-clock.ts';
import { notificationMessages } from '#src/i18n/catalogs.ts';
import { translate } from '#src/i18n/translate.ts';
import { INCOMING_CALL } from '#src/dm/calls/call-notification.ts';
import type { PushInputs } from '../session/push-path.ts';
import { keepUnreadyParts } from './keep-unready-parts.ts';
import { findKnownConversations } from './known-conversations.ts';
import { openOwnKeys } from './own-keys.ts';
import { policyStreams, roomNamesOf } from './policy-streams.ts';
import type { WorkerNotificationPolicy } from './types.ts';
import { readWorkerPolicy, storeWorkerPolicy } from './worker-vault.ts';

/** Collects what the service worker needs to know. The returned function stores it. */
export async function collectWorkerPolicy(self: Pubkey, inputs: PushInputs): Promise<() => Promise<void>> {
  const { config, locale, mediaPolicy, mutedWords, prefs, profileRelays } = inputs;
  const { dmKnownConversationKeys, dmKnownPeers, dmLevels, dmMutedPeers } = config;
  const [knownConversations, { sk }] = await Promise.all([
    findKnownConversations(self, dmKnownConversationKeys),
    openOwnKeys(),
    relayTimeSettled(),
  ]);
  const policy: WorkerNotificationPolicy = {
    policy: prefs.dmRequests,
    self,
    knownPeers: dmKnownPeers,
    knownConversations,
    mutedPeers: dmMutedPeers,
    dmReady: config.dmConfigReady,
    directMessages: prefs.directMessages,
    dmLevels,
    tavrineReady: config.tavrineConfigReady,
    tavrine: policyStreams(config.tavrine),
    ...(sk !== undefined && { sk }),
    mediaPolicy,
    profileRelays,
    ...notificationMessages(locale),
  };
  const notes = {
    rooms: roomNamesOf(config.tavrine),
    groupRelays: Object.fromEntries(config.groups.map(({ groupId, relay }) => [groupId, relay])),
    prefs,
    chosenPeers: config.dmFollows,
    incomingCall: translate(INCOMING_CALL),
    mutedWords,
    clockOffsetMs: clockOffsetMs(),
    blocklistAuthors: blocklistAuthors(),
  };
  return async () => {
    const last = await readWorkerPolicy().catch(() => undefined); // A policy that can't be decrypted is replaced.
    const kept = keepUnreadyParts({ policy, notes }, last, config.planes.groups);
    if (await storeWorkerPolicy(kept.policy, kept.notes)) return;
    throw new Error('The service worker notification policy could not be stored');
  };
}
