// Adapts the media client to the page.
import { CriticalTimers, LocalAudioTrack, LogLevel, setLogLevel } from 'livekit-client';
import { startBackgroundTimers } from '#src/core/background-timers.ts';

let isPrepared = false;

/** Call this before the first call; it only runs once. */
export function prepareMediaClient(): void {
  if (isPrepared) return;
  isPrepared = true;
  // By default, the client logs every connection and its participants.
  setLogLevel(LogLevel.warn);
  skipSilenceCheck();
  runOnBackgroundTimers().catch((error: unknown) => console.warn('voice: worker timers unavailable', error));
}

/** The server drops a call in a background tab if its pings arrive late, so the client's timers run in a worker. */
async function runOnBackgroundTimers(): Promise<void> {
  const { clear, set } = await startBackgroundTimers();
  const setterOf =
    (repeat: boolean) =>
    (handler: TimerHandler, ms = 0, ...args: unknown[]) => {
      if (typeof handler !== 'function') throw new TypeError('string timer handlers are not supported');
      return set(() => handler(...args), ms, repeat);
    };
  // The client may still hold timers of the page.
  const clearerOf = (clearOwn: (id?: number) => void) => (id?: number) =>
    id !== undefined && id < 0 ? clear(id) : clearOwn(id);
  const { clearInterval: clearOwnInterval, clearTimeout: clearOwnTimeout } = CriticalTimers;
  Object.assign(CriticalTimers, {
    setTimeout: setterOf(false),
    setInterval: setterOf(true),
    clearTimeout: clearerOf(clearOwnTimeout),
    clearInterval: clearerOf(clearOwnInterval),
  });
}

/** Some browsers can't detect silence, for which the client would throw. */
function skipSilenceCheck(): void {
  if (typeof AnalyserNode === 'undefined' || 'getByteTimeDomainData' in AnalyserNode.prototype) return;
  LocalAudioTrack.prototype.checkForSilence = async () => false;
}
