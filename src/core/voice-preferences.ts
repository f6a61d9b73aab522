// Audio and video settings that belong to the device, not to an account.
import { translate } from '#src/i18n/translate.ts';
import {
  DEFAULT_AUTO_GAIN_CONTROL,
  DEFAULT_ECHO_CANCELLATION,
  DEFAULT_NOISE_SUPPRESSION,
  DEFAULT_RNNOISE,
} from './config/build-config.ts';
import { isAndroid } from './config/platform.ts';
import type { Release } from './contracts/release.ts';
import { Listeners } from './listeners.ts';
import { readLocal, readLocalObject, writeLocal } from './local-storage.ts';
import {
  SCREEN_SHARE_VOLUMES_KEY,
  USER_VOLUMES_KEY,
  VOICE_DEVICE_KEYS,
  VOICE_PROCESSING_KEY,
} from './names/storage-keys.ts';

type DeviceKind = MediaDeviceKind;

const AUTOMATIC = { id: 'voiceDevice.automatic', defaultMessage: 'Automatic' };

export interface VoiceProcessingSettings {
  readonly noiseSuppression: boolean;
  readonly echoCancellation: boolean;
  readonly autoGainControl: boolean;
  /** Noise suppression by a neural network, instead of the browser's own. */
  readonly rnnoise: boolean;
}

const deviceChoices = new Listeners<[kind: DeviceKind]>();
const volumeChanges = new Listeners();

// Android selects microphone and speaker itself, depending on what is plugged in.
export const preferredMicId = (): string | undefined => (isAndroid() ? undefined : storedDeviceId('audioinput'));
export const preferredSpeakerId = (): string | undefined => (isAndroid() ? undefined : storedDeviceId('audiooutput'));
export const preferredCameraId = (): string | undefined => storedDeviceId('videoinput');

const storedDeviceId = (kind: DeviceKind): string | undefined => readLocal(VOICE_DEVICE_KEYS[kind]) || undefined;

/** Whether the browser can play sound on a selected speaker. */
export function canChooseAudioOutput(): boolean {
  if (typeof document === 'undefined') return false;
  const page = globalThis as { AudioContext?: typeof AudioContext; webkitAudioContext?: typeof AudioContext };
  const context = page.AudioContext ?? page.webkitAudioContext;
  return context !== undefined && 'setSinkId' in context.prototype;
}

export function speakerSinkOptions(): { deviceId: string } | undefined {
  const deviceId = canChooseAudioOutput() ? preferredSpeakerId() : undefined;
  return deviceId ? { deviceId } : undefined;
}

const isDefaultDevice = (id: string): boolean => id === '' || id === 'default';

export function deviceLabel(device: Pick<MediaDeviceInfo, 'deviceId' | 'label'>, fallback: string): string {
  return device.label || (isDefaultDevice(device.deviceId) ? translate(AUTOMATIC) : fallback);
}

export function setPreferredDevice(kind: DeviceKind, id: string): void {
  writeLocal(VOICE_DEVICE_KEYS[kind], isDefaultDevice(id) ? null : id);
  deviceChoices.notify(kind);
}

export const subscribeDeviceChoice = (listener: (kind: DeviceKind) => void): Release =>
  deviceChoices.subscribe(listener);

/** The device to which a running capture or output should switch; undefined when it already uses the right one. */
export function deviceIdToApply(kind: DeviceKind, currentId: string): string | undefined {
  if (isAndroid() || kind === 'videoinput' || (kind === 'audiooutput' && !canChooseAudioOutput())) return undefined;
  const wanted = storedDeviceId(kind) ?? 'default';
  return wanted === (currentId || 'default') ? undefined : wanted;
}

export function loadVoiceProcessing(): VoiceProcessingSettings {
  const stored = readLocalObject(VOICE_PROCESSING_KEY);
  const flag = (name: keyof VoiceProcessingSettings, fallback: boolean) => {
    const value = stored?.[name];
    return typeof value === 'boolean' ? value : fallback;
  };
  return {
    noiseSuppression: flag('noiseSuppression', DEFAULT_NOISE_SUPPRESSION),
    echoCancellation: flag('echoCancellation', DEFAULT_ECHO_CANCELLATION),
    autoGainControl: flag('autoGainControl', DEFAULT_AUTO_GAIN_CONTROL),
    rnnoise: flag('rnnoise', DEFAULT_RNNOISE),
  };
}

export function saveVoiceProcessing(settings: VoiceProcessingSettings): void {
  writeLocal(VOICE_PROCESSING_KEY, JSON.stringify(settings));
}

export interface MicConstraints {
  readonly deviceId?: string;
  readonly noiseSuppression: boolean;
  readonly echoCancellation: boolean;
  readonly autoGainControl: boolean;
  readonly channelCount: number;
}

/** The constraints for requesting the microphone. */
export function micConstraints(settings = loadVoiceProcessing(), micId = preferredMicId()): MicConstraints {
  const { noiseSuppression, echoCancellation, autoGainControl } = settings;
  return {
    ...(micId ? { deviceId: micId } : {}),
    noiseSuppression,
    echoCancellation,
    autoGainControl,
    channelCount: 1,
  } satisfies MediaTrackConstraints;
}

/** A participant's volume on this device: 0 to 2, where 1 is unchanged. */
export const userVolume = (participantId: string): number => storedVolume(USER_VOLUMES_KEY, participantId);
export const screenShareVolume = (participantId: string): number =>
  storedVolume(SCREEN_SHARE_VOLUMES_KEY, participantId);

export const setUserVolume = (participantId: string, volume: number): void =>
  storeVolume(USER_VOLUMES_KEY, participantId, volume);
export const setScreenShareVolume = (participantId: string, volume: number): void =>
  storeVolume(SCREEN_SHARE_VOLUMES_KEY, participantId, volume);

export const subscribeVolumeChanges = (listener: () => void): Release => volumeChanges.subscribe(listener);

function storedVolume(key: string, participantId: string): number {
  const stored = readLocalObject(key) ?? {};
  return Object.hasOwn(stored, participantId) ? clampVolume(stored[participantId]) : 1;
}

function storeVolume(key: string, participantId: string, volume: number): void {
  const { [participantId]: _, ...others } = readLocalObject(key) ?? {};
  const clamped = clampVolume(volume);
  writeLocal(key, JSON.stringify(clamped === 1 ? others : { ...others, [participantId]: clamped }));
  volumeChanges.notify();
}

const clampVolume = (volume: unknown): number =>
  typeof volume === 'number' && Number.isFinite(volume) ? Math.min(2, Math.max(0, volume)) : 1;
