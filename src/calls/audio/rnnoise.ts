// Noise suppression by a trained model that separates voices from keyboards and fans.
import type { LocalAudioTrack, Track } from 'livekit-client';
import { lazyModule } from '#src/core/waves.ts';

const PROCESSOR_NAME = 'rnnoise-noise-suppression';

const loadProcessor = lazyModule('elsewhere', () => import('./rnnoise-processor.ts'));

/** Changes in progress, by track. Each one waits for the previous, so that the last one wins. */
const changes = new WeakMap<Track, Promise<void>>();

/** Adds the filter to a microphone or removes it. Never rejects: if the filter fails, the call continues without it. */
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

/** The header of an empty WebAssembly module. */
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
