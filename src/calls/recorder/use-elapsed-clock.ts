import { useEffect, useState } from 'react';
import { deviceMs, every } from '#src/core/clock.ts';
import { HOUR, MINUTE } from '#src/core/time-format.ts';

/** The time elapsed since then, such as 0:05:09. */
export function useElapsedClock(startedAtMs: number | undefined): string {
  const [nowMs, setNowMs] = useState(deviceMs);
  useEffect(() => {
    if (startedAtMs === undefined) return undefined;
    const tick = () => setNowMs(deviceMs());
    tick();
    return every(1_000, tick);
  }, [startedAtMs]);
  const seconds = Math.max(0, Math.floor((nowMs - (startedAtMs ?? nowMs)) / 1_000));
  const [minutes, rest] = [(seconds % HOUR) / MINUTE, seconds % MINUTE].map((part) =>
    String(Math.floor(part)).padStart(2, '0'),
  );
  return `${Math.floor(seconds / HOUR)}:${minutes}:${rest}`;
}
