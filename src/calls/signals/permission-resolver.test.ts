import { expect, test } from 'vitest';
import { setPrioritySpeaking, setVoicePermissionResolver, voiceVolumeFactor } from './permission-resolver.ts';

test('whoever may not speak is silent, and all but priority speakers are quieter while one talks', () => {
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
