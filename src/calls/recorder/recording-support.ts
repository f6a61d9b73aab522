// Checks which recording features this device supports.
import { isNativePlatform } from '#src/core/config/platform.ts';
import { OPUS_BITRATE } from '#src/media/recording/formats.ts';

export const RECORDING_SAMPLE_RATE = 48_000;

export const isCallRecordingSupported = (): boolean =>
  'AudioWorkletNode' in globalThis && 'Worker' in globalThis && 'getDirectory' in (navigator.storage ?? {});

let opus: Promise<boolean> | undefined;

export const isOpusRecordingSupported = (): Promise<boolean> => (opus ??= askForOpus());

async function askForOpus(): Promise<boolean> {
  try {
    const config = { codec: 'opus', sampleRate: RECORDING_SAMPLE_RATE, numberOfChannels: 1, bitrate: OPUS_BITRATE };
    return (await AudioEncoder.isConfigSupported(config)).supported === true;
  } catch {
    return false; // Some browsers have no encoders.
  }
}

type PickFolder = (options: {
  readonly id: string;
  readonly mode: 'readwrite';
  readonly startIn: 'music';
}) => Promise<FileSystemDirectoryHandle>;

const folderPicker = (): PickFolder | undefined =>
  isNativePlatform() ? undefined : (window as { showDirectoryPicker?: PickFolder }).showDirectoryPicker;

export const canPickRecordingFolder = (): boolean => folderPicker() !== undefined;

/** `undefined` if the user cancels. */
export async function pickRecordingFolder(): Promise<FileSystemDirectoryHandle | undefined> {
  try {
    return await folderPicker()?.call(window, { id: 'sarvik-call-recordings', mode: 'readwrite', startIn: 'music' });
  } catch (error) {
    if (error instanceof DOMException && error.name === 'AbortError') return undefined;
    throw error;
  }
}
