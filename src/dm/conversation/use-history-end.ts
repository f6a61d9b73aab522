import { useState, useSyncExternalStore } from 'react';
import { onRelayCooldownChange, relayCooldownGeneration } from '#src/core/relay/relay-cooldown.ts';

/** Remembers what relays had nothing older of. It holds until one comes back that could not be asked. */
export function useHistoryEnd<Key extends string>() {
  const generation = useSyncExternalStore(onRelayCooldownChange, relayCooldownGeneration);
  const [end, setEnd] = useState<{ readonly of: Key; readonly generation: number }>();
  return {
    isAtEnd: (of: Key | undefined): boolean => end?.of === of && end?.generation === generation,
    noteEnd: (of: Key): void => setEnd({ of, generation: relayCooldownGeneration() }),
  };
}
