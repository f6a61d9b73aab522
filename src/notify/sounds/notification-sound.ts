// The sound of new messages while the app is open. Each device has its own setting.
import { deviceMs } from '#src/core/clock.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { NOTIFICATION_SOUND_KEY, SOUND_PLAYED_KEY } from '#src/core/names/storage-keys.ts';
import { flag, isRecord, number, oneOf, parseJsonObject, valueOf } from '#src/core/shapes.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';

const LABELS = messageDescriptorMap({
  signal: { id: 'notificationSounds.signal', defaultMessage: 'Signal' },
  pulse: { id: 'notificationSounds.pulse', defaultMessage: 'Pulse' },
  spark: { id: 'notificationSounds.spark', defaultMessage: 'Spark' },
  lowBell: { id: 'notificationSounds.lowBell', defaultMessage: 'Low bell' },
  brightChime: { id: 'notificationSounds.brightChime', defaultMessage: 'Bright chime' },
  ocean: { id: 'notificationSounds.ocean', defaultMessage: 'Ocean' },
});

const sound = <const Id extends string>(id: Id, label: keyof typeof LABELS) => ({
  id,
  /** Translated at each use, because the language can change. */
  get label() {
    return translate(LABELS[label]);
  },
  file: `/sounds/notifications/${id}.mp3`,
  creator: 'OSTREL',
});

/** Authors and licences of the sounds. */
export const SOUND_CREDITS = '/sounds/notifications/LICENSES.md';
export const NOTIFICATION_SOUNDS = [
  sound('signal', 'signal'),
  sound('pulse', 'pulse'),
  sound('spark', 'spark'),
  sound('low-bell', 'lowBell'),
  sound('bright-chime', 'brightChime'),
  sound('ocean', 'ocean'),
] as const;

export interface NotificationSoundSetting {
  readonly enabled: boolean;
  readonly sound: (typeof NOTIFICATION_SOUNDS)[number]['id'];
  /** From 0 to 1. */
  readonly volume: number;
}

const DEFAULTS: NotificationSoundSetting = { enabled: false, sound: 'signal', volume: 0.65 };
/** Messages within this time play one sound, however many tabs are open. */
const PAUSE_MS = 800;

const soundId = oneOf(...NOTIFICATION_SOUNDS.map(({ id }) => id));

function normalizeNotificationSound(value: unknown): NotificationSoundSetting {
  if (!isRecord(value)) return DEFAULTS;
  return {
    enabled: valueOf(flag, value.enabled) ?? DEFAULTS.enabled,
    sound: valueOf(soundId, value.sound) ?? DEFAULTS.sound,
    volume: Math.min(1, Math.max(0, valueOf(number, value.volume) ?? DEFAULTS.volume)),
  };
}

export const loadNotificationSound = (): NotificationSoundSetting =>
  normalizeNotificationSound(parseJsonObject(readLocal(NOTIFICATION_SOUND_KEY) ?? ''));

/** Returns the setting as stored. */
export function saveNotificationSound(setting: NotificationSoundSetting): NotificationSoundSetting {
  const kept = normalizeNotificationSound(setting);
  writeLocal(NOTIFICATION_SOUND_KEY, JSON.stringify(kept));
  return kept;
}

let playing: HTMLAudioElement | undefined;
let lastPlayMs = 0;
const isRecent = (ms: number) => Math.abs(deviceMs() - ms) < PAUSE_MS;

interface SoundToPlay {
  readonly settings?: NotificationSoundSetting;
  /** Plays in any case, and immediately. */
  readonly preview?: boolean;
}

export function playNotificationSound({ preview = false, settings }: SoundToPlay = {}): void {
  if (typeof Audio === 'undefined') return;
  const { enabled, sound: id, volume } = settings ?? loadNotificationSound();
  if (!preview) {
    if (!enabled || isRecent(lastPlayMs) || isRecent(Number(readLocal(SOUND_PLAYED_KEY)))) return;
    lastPlayMs = deviceMs();
    writeLocal(SOUND_PLAYED_KEY, `${lastPlayMs}`);
  }
  playing?.pause();
  playing = new Audio(NOTIFICATION_SOUNDS.find((each) => each.id === id)?.file);
  playing.preload = 'auto';
  playing.volume = volume;
  // Browsers refuse to play sounds before the user's first interaction with the page.
  playing.play().catch(() => {});
}
