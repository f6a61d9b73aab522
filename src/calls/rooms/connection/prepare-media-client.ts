// What the media client needs of the page it runs in.
import { CriticalTimers, LocalAudioTrack, LogLevel, setLogLevel } from 'livekit-client';
import { startBackgroundTimers } from '#src/core/background-timers.ts';

let isPrepared = false;

/** Once for the page, before its first call. */
export function prepareMediaClient(): void {
  if (isPrepared) return;
  isPrepared = true;
  // It would tell the console of each connection, and who is in it.
  setLogLevel(LogLevel.warn);
  skipSilenceCheck();
  runOnBackgroundTimers().catch((error: unknown) => console.warn('voice: worker timers unavailable', error));
}

/** A call in a background tab ends when its pings come late. */
async function runOnBackgroundTimers(): Promise<void> {
  const { clear, set } = await startBackgroundTimers();
  const setterOf =
    (repeat: boolean) =>
    (handler: TimerHandler, ms = 0, ...args: unknown[]) => {
      if (typeof handler !== 'function') throw new TypeError('string timer handlers are not supported');
      return set(() => handler(...args), ms, repeat);
    };
  // The client may still hold some of the page's own timers.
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

/** Some browsers can't tell whether a microphone is silent, and the client would fail over it. */
function skipSilenceCheck(): void {
  if (typeof AnalyserNode === 'undefined' || 'getByteTimeDomainData' in AnalyserNode.prototype) return;
  LocalAudioTrack.prototype.checkForSilence = async () => false;
}
