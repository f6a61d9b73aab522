import type { Release } from '#src/core/contracts/release.ts';

/** The Audio Session API, which only some phones support. It declares what the page uses sound for. */
interface AudioSession {
  type: string;
}

/** During a call, keeps a phone's screen on and plays sound like a phone call. */
export function holdCallDevice(): Release {
  const releases = [playLikeCall()];
  if (matchMedia('(pointer: coarse)').matches) releases.push(holdScreen());
  return () => {
    for (const release of releases) release();
  };
}

/** The wake lock ends whenever the page is hidden, so it is requested again. */
function holdScreen(): Release {
  if (!('wakeLock' in navigator)) return () => {};
  let lock: WakeLockSentinel | undefined;
  let isAsking = false;
  let isReleased = false;
  const letGo = () => void lock?.release().catch(() => {}); // The lock has already been released.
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
      // The browser then chooses the output itself.
    }
  };
  set('play-and-record');
  return () => set(before);
}
