import { LocalAudioTrack } from 'livekit-client';
import { afterEach, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { Release } from '#src/core/contracts/release.ts';
import { applyRnnoise } from './rnnoise.ts';

const releases: Release[] = [];
afterEach(() => releases.splice(0).forEach((release) => release()));

/** Simulates the loud rumble of a fan in a microphone. */
function fanNoise(context: AudioContext): MediaStreamTrack {
  const noise = context.createBuffer(1, 2 * context.sampleRate, context.sampleRate);
  let sample = 0;
  const rumble = Float32Array.from(
    { length: noise.length },
    () => (sample = 0.98 * sample + 0.08 * (Math.random() - 0.5)),
  );
  noise.copyToChannel(rumble, 0);
  const fan = new AudioBufferSourceNode(context, { buffer: noise, loop: true });
  const microphone = context.createMediaStreamDestination();
  fan.connect(microphone);
  fan.start();
  return microphone.stream.getAudioTracks()[0]!;
}

/** Returns a function that measures the root mean square of a track's sound. */
function loudness(context: AudioContext, track: MediaStreamTrack): () => number {
  const analyser = new AnalyserNode(context, { fftSize: 8192 });
  context.createMediaStreamSource(new MediaStream([track])).connect(analyser);
  const samples = new Float32Array(analyser.fftSize);
  return () => {
    analyser.getFloatTimeDomainData(samples);
    return Math.sqrt(samples.reduce((sum, sample) => sum + sample ** 2, 0) / samples.length);
  };
}

test('applyRnnoise removes microphone noise, and releases the track when switched off', async () => {
  // Browsers block audio until the page has been clicked.
  await userEvent.click(document.body);
  const context = new AudioContext({ sampleRate: 48_000 });
  releases.push(() => void context.close());
  const noise = fanNoise(context);
  const track = new LocalAudioTrack(noise, undefined, true);
  await track.setAudioContext(context);
  const raw = loudness(context, noise);
  await expect.poll(raw).toBeGreaterThan(0.05);

  await applyRnnoise(track, true);
  const filter = track.getProcessor();
  const filtered = loudness(context, filter!.processedTrack!);
  // Waits for sound first, because initial silence may only mean that nothing has arrived yet.
  await expect.poll(filtered).toBeGreaterThan(0);
  await expect.poll(filtered).toBeLessThan(raw() / 10);

  await applyRnnoise(track, true);
  expect(track.getProcessor()).toBe(filter);
  await Promise.all([applyRnnoise(track, false), applyRnnoise(track, true), applyRnnoise(track, false)]);
  expect(track.getProcessor()).toBeUndefined();
});
