import { useEffect, useState } from 'react';
import { isAndroid } from '#src/core/config/platform.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { micConstraints } from '#src/core/voice-preferences.ts';

/**
 * Android plays a call through the loudspeaker of music unless a microphone is open when it begins. Says when that is so,
 * or can't be.
 */
export function useAndroidMicHold(): boolean {
  const [isReady, setReady] = useState(() => !isAndroid());
  useEffect(() => {
    if (!isAndroid()) return undefined;
    let isGone = false;
    const hold = openMicHold();
    hold
      .catch((error: unknown) => console.warn('call mic hold unavailable', error))
      .finally(() => {
        if (!isGone) setReady(true);
      });
    return () => {
      isGone = true;
      void hold.then((release) => release()).catch(() => {}); // It was never open.
    };
  }, []);
  return isReady;
}

/** Another program may take the microphone away; then it is opened again. */
async function openMicHold(): Promise<Release> {
  if (!navigator.mediaDevices?.getUserMedia) throw new Error('Media devices are unavailable.');
  let isReleased = false;
  let stream: MediaStream | undefined;
  const open = async () => {
    const opened = await navigator.mediaDevices.getUserMedia({
      audio: { ...micConstraints(), echoCancellation: true },
    });
    if (isReleased) return stop(opened);
    stream = opened;
    for (const track of opened.getTracks()) {
      track.addEventListener('ended', () => {
        if (!isReleased) open().catch(() => {}); // The call goes on without it.
      });
    }
  };
  await open();
  return () => {
    isReleased = true;
    if (stream) stop(stream);
  };
}

const stop = (stream: MediaStream): void => stream.getTracks().forEach((track) => track.stop());
