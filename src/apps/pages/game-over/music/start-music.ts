import { steadyMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { SAMPLE_RATE, type MusicAnswer } from './quiet-resolve.ts';

const VOLUME = 0.35;
const FADE_SECS = 0.3;
/** Shortly after the fade-out. */
const CLOSE_AFTER_MS = 350;

/** Browsers only let a page play sound after one of these events. */
const GESTURES = ['pointerdown', 'keydown', 'touchend'] as const;

/** Starts `afterSecs` from now, or as soon as the music is computed. Does nothing if there is no sound output. */
export function startMusic(afterSecs: number): Release {
  const beginMs = steadyMs() + afterSecs * 1_000;
  const sound = openSound();
  if (!sound) return () => {};
  const { context, volume, worker } = sound;
  const resume = () => {
    if (context.state === 'suspended') context.resume().catch(() => {}); // The next user gesture tries again.
  };
  for (const gesture of GESTURES) window.addEventListener(gesture, resume, true);

  worker.onerror = () => worker.terminate();
  worker.onmessage = ({ data: { samples } }: MessageEvent<MusicAnswer>) => {
    worker.terminate();
    if (!samples) return;
    try {
      playLoop(context, volume, samples, Math.max(0, beginMs - steadyMs()) / 1_000);
      resume();
    } catch {
      // The screen also works without music.
    }
  };
  worker.postMessage({});

  return () => {
    worker.onmessage = null;
    worker.terminate();
    for (const gesture of GESTURES) window.removeEventListener(gesture, resume, true);
    const { currentTime } = context;
    const { value } = volume.gain;
    volume.gain.cancelScheduledValues(0);
    volume.gain.setValueAtTime(value, currentTime);
    volume.gain.linearRampToValueAtTime(0, currentTime + FADE_SECS);
    setTimeout(() => void context.close().catch(() => {}), CLOSE_AFTER_MS);
  };
}

function openSound() {
  let context: AudioContext | undefined;
  try {
    context = new AudioContext({ latencyHint: 'playback' });
    const volume = new GainNode(context, { gain: 0 });
    volume.connect(context.destination);
    const worker = new Worker(new URL('./quiet-resolve.worker.ts', import.meta.url), {
      type: 'module',
      name: 'quietResolve',
    });
    return { context, volume, worker };
  } catch {
    context?.close().catch(() => {});
    return undefined;
  }
}

function playLoop(
  context: AudioContext,
  volume: GainNode,
  samples: Float32Array<ArrayBuffer>,
  afterSecs: number,
): void {
  const buffer = new AudioBuffer({ length: samples.length, sampleRate: SAMPLE_RATE, numberOfChannels: 1 });
  buffer.copyToChannel(samples, 0);
  const begin = context.currentTime + afterSecs;
  const source = new AudioBufferSourceNode(context, { buffer, loop: true });
  source.connect(volume);
  volume.gain.setValueAtTime(VOLUME, begin);
  source.start(begin);
}
