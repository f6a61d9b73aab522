import { expect, test } from 'vitest';
import { join, little } from '../metadata/media-files.fixture.ts';
import { waveformFromBlob } from './waveform.ts';

test('waveformFromBlob returns low peaks for silence and high peaks for loud audio', async () => {
  const samples = Array.from({ length: 8_000 }, (_, at) => (at < 4_000 ? 0 : at % 2 ? 100 : -100));
  const data = new Uint8Array(Int16Array.from(samples, (sample) => sample * 256).buffer);
  const format = [little(16), [1, 0, 1, 0], little(8_000), little(16_000), [2, 0, 16, 0]];
  const wave = join('RIFF', little(36 + data.length), 'WAVEfmt ', ...format, 'data', little(data.length), data);
  const peaks = await waveformFromBlob(new Blob([wave]));
  expect(peaks).toHaveLength(100);
  expect([peaks![10], peaks![90]]).toEqual([0, 100]);
  expect(await waveformFromBlob(new Blob(['no sound']))).toBeUndefined();
});
