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
 * Browsers write a recording while it is made: as a WebM without an index, which Chromium does not play from Firefox, or
 * as an MP4 in fragments, whose length Firefox does not find. This copies the sound, without encoding it again.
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
