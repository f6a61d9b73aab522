import { expect, test } from 'vitest';
import { setPrioritySpeaking, setVoicePermissionResolver, voiceVolumeFactor } from './permission-resolver.ts';

test('voiceVolumeFactor mutes users without permission, and lowers others during priority speech', () => {
  const factors = () => ['ana', 'ben', 'cleo'].map(voiceVolumeFactor);
  expect(factors()).toEqual([1, 1, 1]);
  setVoicePermissionResolver((who) => ({
    speak: who !== 'ana',
    video: true,
    ...(who === 'cleo' && { priority: true }),
  }));
  expect(factors()).toEqual([0, 1, 1]);
  setPrioritySpeaking(true);
  expect(factors()).toEqual([0, 0.3, 1]);
  setPrioritySpeaking(false);
  setVoicePermissionResolver();
  expect(factors()).toEqual([1, 1, 1]);
});
