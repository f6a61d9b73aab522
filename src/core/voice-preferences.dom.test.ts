import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  deviceIdToApply,
  loadVoiceProcessing,
  micConstraints,
  preferredCameraId,
  preferredMicId,
  setPreferredDevice,
  setUserVolume,
  subscribeDeviceChoice,
  userVolume,
} from './voice-preferences.ts';

beforeEach(() => localStorage.clear());
afterEach(() => vi.unstubAllGlobals());

test('choosing the default device stores nothing, but notifies subscribers', () => {
  const heard = vi.fn<(kind: MediaDeviceKind) => void>();
  const release = subscribeDeviceChoice(heard);
  setPreferredDevice('audioinput', 'usb');
  expect([preferredMicId(), deviceIdToApply('audioinput', ''), deviceIdToApply('audioinput', 'usb')]).toEqual([
    'usb',
    'usb',
    undefined,
  ]);
  setPreferredDevice('audioinput', 'default');
  expect([preferredMicId(), deviceIdToApply('audioinput', 'usb')]).toEqual([undefined, 'default']);
  expect(heard.mock.calls).toEqual([['audioinput'], ['audioinput']]);
  release();
});

test('Android ignores the preferred microphone, but not the preferred camera', () => {
  setPreferredDevice('audioinput', 'usb');
  setPreferredDevice('videoinput', 'front');
  vi.stubGlobal('Capacitor', { getPlatform: () => 'android' });
  expect([preferredMicId(), deviceIdToApply('audioinput', ''), preferredCameraId()]).toEqual([
    undefined,
    undefined,
    'front',
  ]);
});

test('stored audio processing settings override the defaults, and invalid ones are ignored', () => {
  localStorage.setItem('ostrel:voice:processing', '{"rnnoise":false,"echoCancellation":null}');
  expect(loadVoiceProcessing()).toEqual({
    noiseSuppression: true,
    echoCancellation: true,
    autoGainControl: false,
    rnnoise: false,
  });
  localStorage.setItem('ostrel:voice:processing', '{');
  expect(micConstraints()).toEqual({
    noiseSuppression: true,
    echoCancellation: true,
    autoGainControl: false,
    channelCount: 1,
  });
});

test('user volumes are limited to 2, and the normal volume is not stored', () => {
  setUserVolume('ana', 7);
  setUserVolume('bob', Number.NaN);
  expect([userVolume('ana'), userVolume('bob'), userVolume('toString')]).toEqual([2, 1, 1]);
  setUserVolume('ana', 1);
  expect(localStorage.getItem('ostrel:voice:userVolumes')).toBe('{}');
});
