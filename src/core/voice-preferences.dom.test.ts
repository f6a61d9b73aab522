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

test('the default device is never stored, but its choice is told', () => {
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

test('Android chooses its audio devices itself, not its camera', () => {
  setPreferredDevice('audioinput', 'usb');
  setPreferredDevice('videoinput', 'front');
  vi.stubGlobal('Capacitor', { getPlatform: () => 'android' });
  expect([preferredMicId(), deviceIdToApply('audioinput', ''), preferredCameraId()]).toEqual([
    undefined,
    undefined,
    'front',
  ]);
});

test('stored processing switches lie over the defaults', () => {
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

test('volumes stay between 0 and 2, and the normal one leaves no trace', () => {
  setUserVolume('ana', 7);
  setUserVolume('bob', Number.NaN);
  expect([userVolume('ana'), userVolume('bob'), userVolume('toString')]).toEqual([2, 1, 1]);
  setUserVolume('ana', 1);
  expect(localStorage.getItem('ostrel:voice:userVolumes')).toBe('{}');
});
