import { useState } from 'react';
import { activeTypers, type SentMessage, type TypingSignal } from './typing-rules.ts';

/** A message ends its author's signal permanently, even if it is deleted immediately. */
export function useStillTyping(signals: readonly TypingSignal[], messages: readonly SentMessage[]): readonly string[] {
  const [ended, setEnded] = useState<ReadonlyMap<string, number>>(new Map());
  const open = signals.filter(({ date, pubkey }) => date > (ended.get(pubkey) ?? 0));
  const typing = activeTypers(open, messages);
  const stopped = open.filter(({ pubkey }) => !typing.includes(pubkey));
  if (stopped.length > 0) setEnded(new Map([...ended, ...stopped.map(({ date, pubkey }) => [pubkey, date] as const)]));
  return typing;
}
