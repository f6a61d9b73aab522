// Noise cancellation by a trained model, which knows voices from keyboards and fans.
import type { LocalAudioTrack, Track } from 'livekit-client';
import { lazyModule } from '#src/core/waves.ts';

const PROCESSOR_NAME = 'rnnoise-noise-suppression';

const loadProcessor = lazyModule('elsewhere', () => import('./rnnoise-processor.ts'));

/** What runs on a track. Each change waits for the one before, so that the last one holds. */
const changes = new WeakMap<Track, Promise<void>>();

/** Puts the filter on a microphone, or takes it off. Never fails: without the filter the call goes on. */
export function applyRnnoise(track: Track | undefined, isOn: boolean): Promise<void> {
  if (!isLocalAudioTrack(track)) return Promise.resolve();
  const change = (changes.get(track) ?? Promise.resolve()).then(() => setRnnoise(track, isOn));
  changes.set(track, change);
  return change;
}

async function setRnnoise(track: LocalAudioTrack, isOn: boolean): Promise<void> {
  const isActive = track.getProcessor()?.name === PROCESSOR_NAME;
  if (isOn === isActive || (isOn && !isRnnoiseSupported())) return;
  try {
    if (isOn) await track.setProcessor((await loadProcessor()).createRnnoiseProcessor(PROCESSOR_NAME));
    else await track.stopProcessor();
  } catch (error) {
    console.warn(`failed to ${isOn ? 'enable' : 'disable'} RNNoise noise cancellation`, error);
  }
}

export const isLocalAudioTrack = (track: Track | undefined): track is LocalAudioTrack =>
  track?.isLocal === true && (track.kind as string) === 'audio';

/** The header of a module without anything in it. */
const EMPTY_MODULE = new Uint8Array([0, 0x61, 0x73, 0x6d, 1, 0, 0, 0]);

let isSupported: boolean | undefined;

/** Whether this browser can run the filter. */
export function isRnnoiseSupported(): boolean {
  isSupported ??=
    typeof AudioContext === 'function' && typeof AudioWorkletNode === 'function' && canCompile(EMPTY_MODULE);
  return isSupported;
}

function canCompile(code: Uint8Array<ArrayBuffer>): boolean {
  try {
    return new WebAssembly.Module(code) instanceof WebAssembly.Module;
  } catch {
    return false;
  }
}
