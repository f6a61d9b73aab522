import { useState, useSyncExternalStore } from 'react';
import { onRelayCooldownChange, relayCooldownGeneration } from '#src/core/relay/relay-cooldown.ts';

/** Remembers for which key the relays had nothing older. Resets when an unreachable relay is back. */
export function useHistoryEnd<Key extends string>() {
  const generation = useSyncExternalStore(onRelayCooldownChange, relayCooldownGeneration);
  const [end, setEnd] = useState<{ readonly of: Key; readonly generation: number }>();
  return {
    isAtEnd: (of: Key | undefined): boolean => end?.of === of && end?.generation === generation,
    noteEnd: (of: Key): void => setEnd({ of, generation: relayCooldownGeneration() }),
  };
}
