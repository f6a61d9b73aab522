import { useEffect, useRef, useState } from 'react';
import { steadyMs } from '#src/core/clock.ts';

const SWITCH_MS = 2_000;

export interface FloatingTileChoice {
  readonly focusKey: string | undefined;
  readonly screenShareKey: string | undefined;
  readonly speakingKey: string | undefined;
  readonly fallbackKey: string | undefined;
}

/**
 * Chooses the one tile that a small window shows. It follows the person who speaks, but doesn't switch too often, and
 * stays with them during silence.
 */
export function useFloatingTileKey({
  focusKey,
  screenShareKey,
  speakingKey,
  fallbackKey,
}: FloatingTileChoice): string | undefined {
  const [speaker, setSpeaker] = useState<string>();
  const switchedMs = useRef(-SWITCH_MS);
  useEffect(() => {
    if (!speakingKey || speakingKey === speaker) return undefined;
    const change = () => {
      switchedMs.current = steadyMs();
      setSpeaker(speakingKey);
    };
    const timer = setTimeout(change, Math.max(0, switchedMs.current + SWITCH_MS - steadyMs()));
    return () => clearTimeout(timer);
  }, [speakingKey, speaker]);
  return screenShareKey ?? focusKey ?? speaker ?? speakingKey ?? fallbackKey;
}
