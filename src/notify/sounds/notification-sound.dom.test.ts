import { beforeEach, expect, test, vi } from 'vitest';
import { loadNotificationSound, playNotificationSound } from './notification-sound.ts';

const KEY = 'ostrel:notification-sound';
const SIGNAL = '/sounds/notifications/signal.mp3';
const DEFAULTS = { enabled: false, sound: 'signal', volume: 0.65 };

beforeEach(() => localStorage.clear());

test.each([
  [undefined, DEFAULTS],
  ['{', DEFAULTS],
  ['{"enabled":"true","sound":"gone","volume":"0.5"}', DEFAULTS],
  ['{"enabled":true,"sound":"ocean","volume":1.7}', { enabled: true, sound: 'ocean', volume: 1 }],
  ['{"volume":-3}', { ...DEFAULTS, volume: 0 }],
])('loadNotificationSound reads the stored setting %s', (stored, setting) => {
  if (stored) localStorage.setItem(KEY, stored);
  expect(loadNotificationSound()).toEqual(setting);
});

test('several messages at once ring once; a preview always plays and stops the previous sound', () => {
  const log: string[] = [];
  class Recorder {
    readonly file: string;
    constructor(file: string) {
      this.file = file;
    }
    play = () => Promise.resolve(void log.push(this.file));
    pause = () => void log.push('pause');
  }
  vi.stubGlobal('Audio', Recorder);
  let ms = 10_000;
  vi.spyOn(Date, 'now').mockImplementation(() => ms);
  const settings = { ...DEFAULTS, sound: 'signal', enabled: true } as const;

  playNotificationSound();
  playNotificationSound({ settings });
  ms += 500;
  playNotificationSound({ settings });
  playNotificationSound({ preview: true });
  ms += 300;
  playNotificationSound({ settings });
  expect(log).toEqual([SIGNAL, 'pause', SIGNAL, 'pause', SIGNAL]);

  ms += 1_000;
  localStorage.setItem('ostrel:sound-played', `${ms - 500}`); // by another tab
  playNotificationSound({ settings });
  expect(log).toHaveLength(5);
});
