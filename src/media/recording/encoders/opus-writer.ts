import { AudioSample, AudioSampleSource, OggOutputFormat, Output, Quality, StreamTarget } from 'mediabunny';
import { OPUS_BITRATE } from '../formats.ts';
import type { EncoderOptions } from './types.ts';

/** This much is lost when the page is closed. */
const PAGE_SECONDS = 1;

export interface OpusWriter {
  readonly write: (samples: Float32Array<ArrayBuffer>) => Promise<void>;
  readonly finish: () => Promise<void>;
}

/** For small files. `writeAt` may be called for parts that were written before. */
export async function openOpusWriter(
  { sampleRate, title }: EncoderOptions,
  writeAt: (offset: number, bytes: Uint8Array<ArrayBuffer>) => void,
): Promise<OpusWriter> {
  const target = new StreamTarget(new WritableStream({ write: ({ data, position }) => writeAt(position, data) }));
  const output = new Output({ format: new OggOutputFormat({ maximumPageDuration: PAGE_SECONDS }), target });
  const source = new AudioSampleSource({ codec: 'opus', quality: new Quality({ bitrate: OPUS_BITRATE }) });
  output.addAudioTrack(source);
  output.setMetadataTags({ title });
  await output.start();
  let written = 0;
  return {
    async write(data) {
      const timestamp = written / sampleRate;
      const sample = new AudioSample({ data, format: 'f32', numberOfChannels: 1, sampleRate, timestamp });
      written += data.length;
      await source.add(sample);
      sample.close();
    },
    async finish() {
      source.close();
      await output.finalize();
    },
  };
}
