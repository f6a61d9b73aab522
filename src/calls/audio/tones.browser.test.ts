import { afterEach, expect, test, vi } from 'vitest';
import { playJoinTone, startRingTone, stopRingTone } from './tones.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a ring tone blocked before the first click is not played after it', async () => {
  // Simulates a page without user interaction: the context's time stands still until it is rendered.
  const output = new OfflineAudioContext(1, 48_000, 48_000);
  vi.stubGlobal('AudioContext', function AudioContext() {
    return output;
  });
  vi.useFakeTimers();
  startRingTone();
  vi.advanceTimersByTime(20_000);
  stopRingTone();
  playJoinTone();
  const heard = await output.startRendering();
  const loudest = heard.getChannelData(0).reduce((peak, sample) => Math.max(peak, sample), 0);
  expect(loudest).toBeGreaterThan(0.1);
  expect(loudest).toBeLessThan(0.2);
});
