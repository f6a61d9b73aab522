import { useEffect, useEffectEvent, useRef } from 'react';
import { steadyMs } from '#src/core/clock.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { normalizeBrokerUrl } from '#src/core/voice/brokers.ts';
import { ToastAction } from '#src/shell/ui/toasts/toast-action.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { membersOnOtherBrokers } from '../../signals/other-calls.ts';
import { bridgeTransports, type VoicePresent, type VoiceRoster } from '../../signals/presence.ts';
import type { BrokerOrigin } from '../../types.ts';

const MESSAGES = messageDescriptorMap({
  split: {
    id: 'persistentVoiceRoom.split.title',
    defaultMessage: '{count, plural, one {# member is} other {# members are}} on another voice server',
  },
  splitCommunity: {
    id: 'persistentVoiceRoom.split.descriptionCommunity',
    defaultMessage: "They're on {host}, not one this community sets, so they're in a separate call you won't hear.",
  },
  splitOwn: {
    id: 'persistentVoiceRoom.split.descriptionOwn',
    defaultMessage: "They're on {host}, not your voice server, so they're in a separate call you won't hear.",
  },
  join: { id: 'persistentVoiceRoom.split.join', defaultMessage: 'Join them' },
  joinAlt: { id: 'persistentVoiceRoom.split.joinAlt', defaultMessage: 'Join the call on {host}' },
  peerToPeer: {
    id: 'persistentVoiceRoom.otherTransport.title',
    defaultMessage: '{count, plural, one {# member is} other {# members are}} in this call peer to peer',
  },
  notHeard: {
    id: 'persistentVoiceRoom.otherTransport.description',
    defaultMessage: "OSTREL can't join peer-to-peer calls yet, so you won't hear each other.",
  },
});

/** The delay shortly after joining, when members on other brokers are reported soon. */
const COMING_MS = 5_000;
/** The delay later on: after an outage, members move to the next broker one after another. */
const MOVING_MS = 15_000;

interface OtherCalls {
  readonly roster: VoiceRoster;
  /** Undefined until this device has joined the room. */
  readonly broker: BrokerOrigin | undefined;
  readonly hasOwnBrokers: boolean;
  readonly onJoin: (broker: BrokerOrigin) => void;
}

/** Tells the user once if members of this call are on another broker or transport, where they can't be heard. */
export function useOtherCallsNotice({ broker, hasOwnBrokers, onJoin, roster }: OtherCalls): void {
  const notified = useRef({ split: false, peerToPeer: false });
  const others = broker ? membersOnOtherBrokers(roster, broker) : [];
  const target = busiestBroker(others);
  const count = others.length;
  const join = useEffectEvent(onJoin);
  const cameAtMs = useRef<number>(undefined);
  useEffect(() => {
    if (!broker) return undefined;
    cameAtMs.current ??= steadyMs();
    if (!target || notified.current.split) return undefined;
    const notify = () => {
      notified.current.split = true;
      const host = target.replace(/^https?:\/\//, '');
      toast({
        title: translate(MESSAGES.split, { count }),
        description: translate(hasOwnBrokers ? MESSAGES.splitCommunity : MESSAGES.splitOwn, { host }),
        action: (
          <ToastAction altText={translate(MESSAGES.joinAlt, { host })} onClick={() => join(target)}>
            {translate(MESSAGES.join)}
          </ToastAction>
        ),
      });
    };
    const isComing = steadyMs() - cameAtMs.current < COMING_MS;
    const timer = setTimeout(notify, isComing ? 0 : MOVING_MS);
    return () => clearTimeout(timer);
  }, [broker, count, hasOwnBrokers, target]);

  const bridged = bridgeTransports(roster);
  const unheard = broker ? roster.otherTransport.filter(({ transport }) => !bridged.has(transport)).length : 0;
  useEffect(() => {
    if (unheard === 0 || notified.current.peerToPeer) return;
    notified.current.peerToPeer = true;
    toast({ title: translate(MESSAGES.peerToPeer, { count: unheard }), description: translate(MESSAGES.notHeard) });
  }, [unheard]);
}

/** In case of a tie, the one that occurs first. */
export function busiestBroker(members: readonly Pick<VoicePresent, 'broker'>[]): BrokerOrigin | undefined {
  const counts = new Map<BrokerOrigin, number>();
  for (const { broker } of members) {
    const origin = broker && normalizeBrokerUrl(broker);
    if (origin) counts.set(origin, (counts.get(origin) ?? 0) + 1);
  }
  return [...counts].toSorted(([, a], [, b]) => b - a)[0]?.[0];
}
