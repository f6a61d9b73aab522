import { useEffect, useState } from 'react';
import { useSettings } from '#src/core/config/use-setting.ts';
import { usePeerDmRelaysOf } from '#src/accounts/lists/dm-relays/use-peer-dm-relays.ts';
import type { SentMessage, TypingSignal } from '#src/chat/typing/typing-rules.ts';
import { useStillTyping } from '#src/chat/typing/use-still-typing.ts';
import { useTypingThrottle } from '#src/chat/typing/use-typing-throttle.ts';
import { recipientsOf } from '../conversation-key.ts';
import { useDm17Context } from '../inbox/use-dm17-context.ts';
import type { Dm17Context, DmConversationKey } from '../types.ts';
import { sendDmTypingSignal, watchDmTypers } from './typing-feed.ts';

interface DmTyping {
  readonly typers: readonly string[];
  /** Call it while the user types; it limits how often a signal is sent. Does nothing in groups. */
  readonly publishTyping: () => void;
}

const NOBODY: readonly TypingSignal[] = [];

/** `enabled`: messages of the conversation are sent privately, and the user has accepted it. */
export function useDmTyping(
  conversation: DmConversationKey,
  enabled: boolean,
  messages: readonly SentMessage[],
): DmTyping {
  const context = useDm17Context();
  const { dmsDisabled, dmTypingIndicators } = useSettings(['dmsDisabled', 'dmTypingIndicators']);
  const others = context ? recipientsOf(conversation, context.self) : [];
  const active = enabled && dmTypingIndicators && !dmsDisabled && others.length > 0 ? context : undefined;

  const peer = others.length === 1 ? others[0] : undefined;
  const inbox = usePeerDmRelaysOf(peer);
  const maySignal = useTypingThrottle(messages, context?.self);
  return {
    typers: useStillTyping(useTypingSignals(active, conversation), messages),
    publishTyping() {
      if (!active || !peer || !maySignal()) return;
      sendDmTypingSignal(active, peer, inbox).catch(() => {}); // The next signal may get through.
    },
  };
}

function useTypingSignals(context: Dm17Context | undefined, conversation: DmConversationKey): readonly TypingSignal[] {
  const [heard, setHeard] = useState<{ readonly in: DmConversationKey; readonly signals: readonly TypingSignal[] }>();
  useEffect(() => {
    if (!context) return undefined;
    const release = watchDmTypers(context, conversation, (signals) => setHeard({ in: conversation, signals }));
    return () => {
      release();
      setHeard(undefined);
    };
  }, [context, conversation]);
  return heard?.in === conversation ? heard.signals : NOBODY;
}
