// The service for direct calls while the account is signed in: handles incoming calls and this device's signals.
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { useQueryClient } from '@tanstack/react-query';
import { useSetting } from '#src/core/config/use-setting.ts';
import { DEFAULT_COMMUNITY_RELAYS } from '#src/core/config/relays.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { noteNotificationHandled } from '#src/core/store/push-state.ts';
import { firstReachableVoiceBroker } from '#src/core/voice/brokers.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast, type ToastContent } from '#src/shell/ui/toasts/toast.ts';
import { useDmRelayList } from '#src/accounts/lists/dm-relays/use-dm-relay-list.ts';
import { useKnownPeers } from '#src/accounts/lists/follows/use-known-peers.ts';
import { onBeforeAccountExit } from '#src/accounts/login/account-exit.ts';
import { needsDecryptConsent } from '#src/accounts/login/decrypt-consent.ts';
import { fetchInboxRelays } from '#src/community/admin/invites/inbox-relays.ts';
import { callNotificationTag } from '#src/dm/calls/call-notification.ts';
import { useDm17Context } from '#src/dm/inbox/use-dm17-context.ts';
import { StartedConversationsProvider } from '#src/dm/index/started-conversations-provider.tsx';
import type { Dm17Context } from '#src/dm/types.ts';
import { startRingbackTone, stopRingbackTone } from '../audio/tones.ts';
import { useCall, useVoiceActivity } from '../context.ts';
import { type CallPost, sendCallSignal, watchCallSignals } from './call-post.ts';
import { DirectCalls, type DirectCallNotice, type DirectCallWorld } from './direct-calls.ts';
import { IncomingCall } from './incoming-call.tsx';
import { ownCallsOfTab } from './own-calls.ts';
import { useNativeCalls } from './use-native-calls.ts';

const MESSAGES = messageDescriptorMap({
  alreadyInCall: { id: 'dmCallProvider.alreadyInCall', defaultMessage: 'Already in a call' },
  leaveFirst: { id: 'dmCallProvider.leaveFirst', defaultMessage: 'Leave the current call first.' },
  startFailed: { id: 'dmCallProvider.startFailed', defaultMessage: 'Could not start the call' },
  noServer: { id: 'dmCallProvider.noServer', defaultMessage: 'No voice server is reachable.' },
  notDelivered: {
    id: 'dmCallProvider.notDelivered',
    defaultMessage: 'The call invite could not be delivered to any relay.',
  },
  noAnswer: { id: 'dmCallProvider.noAnswer', defaultMessage: 'No answer' },
  neverRang: {
    id: 'dmCallProvider.noAnswerDescription',
    defaultMessage:
      'The call may not have rung for them. Calls only ring for people who follow you or have messaged you, and only while OSTREL is running for them.',
  },
  busy: { id: 'dmCallProvider.peerBusy', defaultMessage: 'On another call' },
  tryLater: {
    id: 'dmCallProvider.peerBusyDescription',
    defaultMessage: "They're already in a call. Try again later.",
  },
  declined: { id: 'dmCallProvider.declined', defaultMessage: 'Call declined' },
  missed: { id: 'dmCallProvider.missed', defaultMessage: 'Missed call' },
  missedBusy: { id: 'dmCallProvider.missedBusy', defaultMessage: 'You were already in a call.' },
  missedVoice: { id: 'dmCallProvider.missedVoice', defaultMessage: 'You were in a voice channel.' },
});
type Text = keyof typeof MESSAGES;

const NOTICES: Readonly<Record<DirectCallNotice, readonly [Text, Text?, ToastContent['variant']?]>> = {
  'already in a call': ['alreadyInCall', 'leaveFirst'],
  'no voice server': ['startFailed', 'noServer', 'destructive'],
  'not delivered': ['startFailed', 'notDelivered', 'destructive'],
  'no answer': ['noAnswer'],
  'never rang': ['noAnswer', 'neverRang'],
  busy: ['busy', 'tryLater'],
  declined: ['declined'],
  missed: ['missed'],
  'missed in a direct call': ['missed', 'missedBusy'],
  'missed in another call': ['missed', 'missedVoice'],
};

function notify(notice: DirectCallNotice): void {
  const [title, description, variant] = NOTICES[notice];
  toast({
    title: translate(MESSAGES[title]),
    ...(description && { description: translate(MESSAGES[description]) }),
    ...(variant && { variant }),
  });
}

interface DirectCallServiceProps {
  /** Called with `undefined` when the service has ended. */
  readonly onReady: (calls: DirectCalls | undefined) => void;
}

export function DirectCallService({ onReady }: DirectCallServiceProps) {
  const account = useDm17Context();
  return (
    account && (
      <StartedConversationsProvider>
        <Telephone account={account} onReady={onReady} />
      </StartedConversationsProvider>
    )
  );
}

function Telephone({ account, onReady }: DirectCallServiceProps & { readonly account: Dm17Context }) {
  const { activeCall, joinDmCall, leaveCall } = useCall();
  const { displayLoading, knownPeers } = useKnownPeers();
  const post = useCallPost(account);
  const { method, self } = account;
  const [ownCalls] = useState(() => ownCallsOfTab(self));
  const world: DirectCallWorld = {
    self,
    ownCalls,
    isKnown: displayLoading ? undefined : (caller) => knownPeers.includes(caller),
    mayReplyQuietly: !needsDecryptConsent(method),
    send: (...signal) => sendCallSignal(post, ...signal),
    findBroker: (callId) => firstReachableVoiceBroker(callId),
    join: joinDmCall,
    leave: leaveCall,
    notify,
    noteHandled: (callId) => void noteNotificationHandled(callNotificationTag(callId)).catch(() => {}),
  };
  const [calls] = useState(() => new DirectCalls(world));
  // Runs after each render, so that offers are judged by the current state.
  useEffect(() => calls.follow(world));
  useEffect(() => void calls.callChanged(activeCall), [calls, activeCall]);
  // Ends the call while the account can still sign the signal.
  useEffect(
    () =>
      onBeforeAccountExit(() => {
        leaveCall();
        return calls.callChanged(undefined);
      }),
    [calls, leaveCall],
  );
  useEffect(() => watchCallSignals(post, (signal) => calls.hear(signal)), [calls, post]);
  useEffect(() => {
    onReady(calls);
    return () => {
      onReady(undefined);
      calls.close();
    };
  }, [calls, onReady]);

  const { incoming, isAwaited, outgoingPeer } = useSyncExternalStore(calls.subscribe, calls.state);
  useNativeCalls(calls, activeCall?.dm?.peer ?? outgoingPeer);
  useEffect(() => {
    if (!isAwaited) return undefined;
    startRingbackTone();
    return stopRingbackTone;
  }, [isAwaited]);
  return (
    <>
      <NoteWhoComes calls={calls} />
      {incoming && <IncomingCall key={incoming.callId} offer={incoming} calls={calls} />}
    </>
  );
}

/** A separate component because it renders whenever someone in the call speaks. */
function NoteWhoComes({ calls }: { readonly calls: DirectCalls }): null {
  const { voiceRoomPubkeys } = useVoiceActivity();
  useEffect(() => calls.roomChanged(voiceRoomPubkeys ?? []), [calls, voiceRoomPubkeys]);
  return null;
}

const INBOX_STALE_MS = 300_000;
const inboxKey = (peer: Pubkey) => ['dm-call', 'inbox', peer] as const;

/** Returns the same object until something in it changes. */
function useCallPost(account: Dm17Context): CallPost {
  const queryClient = useQueryClient();
  const usesAppRelays = useSetting('useAppRelays');
  const isOff = useSetting('dmsDisabled');
  const { hasList } = useDmRelayList();
  return useMemo(() => {
    const { nostr, relays } = account;
    // Fallback relays for callers who can't find out which relays the account uses.
    const usual = isOff || usesAppRelays || hasList || relays.length === 0 ? [] : DEFAULT_COMMUNITY_RELAYS;
    return {
      account,
      ownRelays: [...new Set([...relays, ...usual])],
      inboxOf: (peer) =>
        queryClient.fetchQuery({
          queryKey: inboxKey(peer),
          queryFn: () => fetchInboxRelays(nostr, peer),
          staleTime: INBOX_STALE_MS,
        }),
    };
  }, [account, hasList, isOff, queryClient, usesAppRelays]);
}
