/** Larger files aren't decoded for their waveform, and shouldn't be downloaded for it. */
export const WAVEFORM_MAX_BYTES = 64 * 2 ** 20;

const WAVEFORM_BUCKETS = 100;
/** A low rate is enough for measuring the loudness, but some browsers don't support it. */
const SAMPLE_RATES = [8_000, 44_100];

/** The loudness of a recording over time, from 0 to 100. Undefined if it can't be decoded. */
export async function waveformFromBlob(recording: Blob): Promise<readonly number[] | undefined> {
  if (recording.size === 0 || recording.size > WAVEFORM_MAX_BYTES) return undefined;
  try {
    const audio = await createContext().decodeAudioData(await recording.arrayBuffer());
    const channels = Array.from({ length: audio.numberOfChannels }, (_, channel) => audio.getChannelData(channel));
    const peaks = computeWaveformPeaks(channels);
    return peaks.length > 0 ? peaks : undefined;
  } catch {
    return undefined; // The player shows even bars.
  }
}

function createContext(): OfflineAudioContext {
  const [low, usual] = SAMPLE_RATES as [number, number];
  try {
    return new OfflineAudioContext(1, 1, low);
  } catch {
    return new OfflineAudioContext(1, 1, usual);
  }
}

/** The loudness of equal parts of the samples, relative to the loudest part. */
export function computeWaveformPeaks(
  channels: readonly ArrayLike<number>[],
  buckets = WAVEFORM_BUCKETS,
): readonly number[] {
  const sampleCount = channels[0]?.length ?? 0;
  const count = Math.max(0, Math.min(buckets, sampleCount));
  const levels = Array.from({ length: count }, (_, bucket) => {
    const start = Math.floor((bucket * sampleCount) / count);
    const end = Math.floor(((bucket + 1) * sampleCount) / count);
    let sum = 0;
    for (const samples of channels) for (let at = start; at < end; at++) sum += samples[at]! ** 2;
    return Math.sqrt(sum / ((end - start) * channels.length));
  });
  const loudest = Math.max(0, ...levels);
  return levels.map((level) => (loudest === 0 ? 0 : Math.round((level / loudest) * 100)));
}
