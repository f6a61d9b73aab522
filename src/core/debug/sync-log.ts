import { steadyMs } from '../clock.ts';
import { readLocal } from '../local-storage.ts';
import { DEBUG_SYNC_KEY } from '../names/storage-keys.ts';

const loadedAtMs = steadyMs();

/** Traces synchronisation. Silent unless the `debugSync` flag in local storage is "1" or "true". */
export function syncLog(topic: string, message: string, detail?: object): void {
  const flag = readLocal(DEBUG_SYNC_KEY);
  if (flag !== '1' && flag !== 'true') return;
  const seconds = ((steadyMs() - loadedAtMs) / 1000).toFixed(2);
  // The text is an argument of its own, because a relay's message may contain console format specifiers.
  const line = ['%c[sync +%ss]%c %s', 'font-weight: bold', seconds, '', `${topic} — ${message}`];
  console.log(...line, ...(detail ? [detail] : []));
}

/** How long ago `startMs` was on the steady clock, for log lines. */
export const elapsedText = (startMs: number): string => `${steadyMs() - startMs}ms`;
