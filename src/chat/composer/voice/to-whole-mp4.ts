import {
  ADTS,
  BlobSource,
  BufferTarget,
  Conversion,
  Input,
  MATROSKA,
  MP4,
  Mp4OutputFormat,
  OGG,
  Output,
  WEBM,
} from 'mediabunny';

/**
 * Browsers write recordings as a stream: as WebM without an index, which Chromium can't play if Firefox recorded it, or
 * as fragmented MP4, whose duration Firefox can't determine. This rewrites the file without encoding the sound again.
 */
export async function toWholeMp4(audio: Blob): Promise<Blob> {
  const input = new Input({ source: new BlobSource(audio), formats: [MP4, WEBM, MATROSKA, OGG, ADTS] });
  try {
    const target = new BufferTarget();
    const output = new Output({ format: new Mp4OutputFormat({ fastStart: 'in-memory' }), target });
    const conversion = await Conversion.init({ input, output, showWarnings: false });
    if (!conversion.isValid) throw new Error('An MP4 can’t hold this recording');
    await conversion.execute();
    return new Blob([target.buffer!], { type: 'audio/mp4' });
  } finally {
    input.dispose();
  }
}
