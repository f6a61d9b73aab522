import { useEffect, useState } from 'react';
import { isAndroid } from '#src/core/config/platform.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { micConstraints } from '#src/core/voice-preferences.ts';

/**
 * On Android, a call is only played like a phone call if a microphone is open when it starts. Returns true when one is
 * open or can't be opened.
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
      void hold.then((release) => release()).catch(() => {}); // It was never opened.
    };
  }, []);
  return isReady;
}

/** If another app takes the microphone away, it is opened again. */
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
        if (!isReleased) open().catch(() => {}); // The call continues without it.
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
