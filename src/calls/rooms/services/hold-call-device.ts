import type { Release } from '#src/core/contracts/release.ts';

/** Only some phones have it: what the page uses the device's sound for. */
interface AudioSession {
  type: string;
}

/** A phone stays awake during a call, and plays it like one. */
export function holdCallDevice(): Release {
  const releases = [playLikeCall()];
  if (matchMedia('(pointer: coarse)').matches) releases.push(holdScreen());
  return () => {
    for (const release of releases) release();
  };
}

/** The screen's lock ends whenever the page is hidden. */
function holdScreen(): Release {
  if (!('wakeLock' in navigator)) return () => {};
  let lock: WakeLockSentinel | undefined;
  let isAsking = false;
  let isReleased = false;
  const letGo = () => void lock?.release().catch(() => {}); // It is gone already.
  const ask = async () => {
    isAsking = true;
    lock = await navigator.wakeLock.request('screen').catch(() => undefined);
    isAsking = false;
    if (isReleased) letGo();
  };
  const hold = () => {
    if (document.visibilityState === 'visible' && !isAsking && lock?.released !== false) void ask();
  };
  hold();
  document.addEventListener('visibilitychange', hold);
  return () => {
    isReleased = true;
    document.removeEventListener('visibilitychange', hold);
    letGo();
  };
}

function playLikeCall(): Release {
  const { audioSession } = navigator as { audioSession?: AudioSession };
  if (!audioSession) return () => {};
  const before = audioSession.type;
  const set = (type: string) => {
    try {
      audioSession.type = type;
    } catch {
      // The sound then goes where the browser sends it.
    }
  };
  set('play-and-record');
  return () => set(before);
}
