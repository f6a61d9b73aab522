import { expect, test } from 'vitest';
import { classifyShareAudio } from './own-audio-policy.ts';
import { SHARE_AUDIO_DEVICE } from './share-devices.ts';

test.each([
  [{ restrictOwnAudio: true, deviceId: 'loopback' }, '', 'restrictOwnAudio'],
  [{ echoCancellation: true }, '', 'callPlayoutCancelled'],
  [{ deviceId: 'loopbackWithoutChrome' }, '', 'processExcludedLoopback'],
  [{ deviceId: 'loopback', displaySurface: 'browser' }, '', 'unrestrictedLoopback'],
  [{ echoCancellation: false }, SHARE_AUDIO_DEVICE, 'venmic'],
  [{ displaySurface: 'browser' }, 'Tab audio', 'tabScoped'],
  [{ displaySurface: 'monitor' }, 'System', 'unconfirmed'],
])('classifyShareAudio for %j with the label "%s" returns %s', (settings, label, why) => {
  const decision = classifyShareAudio({ settings, label });
  expect(decision.publish ? decision.basis : decision.reason).toBe(why);
});
