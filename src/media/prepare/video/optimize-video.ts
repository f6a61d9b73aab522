// For the video worker, because the library is large. Makes a video smaller, lets it play while it loads, and removes
// location, date and camera data.
import {
  ALL_FORMATS,
  BlobSource,
  BufferTarget,
  canEncodeVideo,
  CanvasSink,
  Conversion,
  getFirstEncodableAudioCodec,
  Input,
  type InputAudioTrack,
  type InputVideoTrack,
  type MetadataTags,
  Mp4OutputFormat,
  Output,
  Quality,
} from 'mediabunny';
import { readIsoBox } from '../../metadata/boxes/iso-boxes.ts';
import { createFileReader } from '../../metadata/videos/patch-file.ts';
import { stripVideoMetadata } from '../../metadata/videos/strip-video-metadata.ts';
import { blurhashOf } from '../blurhash-of.ts';
import { replaceExtension } from '../replace-extension.ts';
import { AUDIO_BITRATE, planVideo, type VideoPlan } from './plan-video.ts';
import type { PreparedVideo } from './types.ts';

const POSTER_WIDTH_PX = 320;
const POSTER_QUALITY = 0.75;
const KEY_FRAME_SECS = 2;
const KEPT_AUDIO: ReadonlySet<string | null> = new Set(['aac', 'opus', 'mp3', 'flac', 'ac3', 'eac3']);

/** Resolves without a file if the metadata can't be removed reliably. Then the video must not be sent. */
export async function optimizeVideo(
  file: File,
  onProgress: (fraction: number) => void,
  onSeen: (facts: Omit<PreparedVideo, 'file'>) => void,
): Promise<PreparedVideo> {
  const input = new Input({ source: new BlobSource(file), formats: ALL_FORMATS });
  try {
    const track = await input.getPrimaryVideoTrack();
    if (!track) return { file: await stripVideoMetadata(file) };
    const [width, height, duration, tags] = await Promise.all([
      track.getDisplayWidth(),
      track.getDisplayHeight(),
      input.computeDuration().catch(() => 0),
      input.getMetadataTags().catch(() => ({})),
    ]);
    const plan = planVideo({
      bytes: file.size,
      duration,
      width,
      height,
      codec: await track.getCodec(),
      mime: file.type,
      canEncode: await canEncodeVideo('avc', { width, height }),
      isFastStart: await isFastStart(file),
      hasTags: hasTags(tags),
    });
    const facts = {
      dim: width > 0 && height > 0 ? `${width}x${height}` : undefined,
      duration: duration > 0 ? Math.round(duration) : undefined,
      ...(await drawPoster(track, duration, file.name)),
    };
    onSeen(facts);
    // Some encoders start and then give up. Then the video keeps its size, but its metadata is still removed in this
    // worker.
    const smaller =
      plan.action === 'passthrough' ? undefined : await convert(file, input, plan, onProgress).catch(() => undefined);
    const dim = smaller && plan.action === 'transcode' ? `${plan.width}x${plan.height}` : facts.dim;
    return { ...facts, dim, file: await stripVideoMetadata(smaller ?? file) };
  } finally {
    input.dispose();
  }
}

/** Undefined if the new video would lack something, such as its sound. */
async function convert(
  file: File,
  input: Input,
  plan: Exclude<VideoPlan, { action: 'passthrough' }>,
  onProgress: (fraction: number) => void,
): Promise<File | undefined> {
  const target = new BufferTarget();
  const conversion = await Conversion.init({
    input,
    output: new Output({ format: new Mp4OutputFormat({ fastStart: 'in-memory' }), target }),
    tracks: 'primary',
    tags: {},
    showWarnings: false,
    ...(plan.action === 'transcode' && {
      video: {
        width: plan.width,
        height: plan.height,
        fit: 'fill',
        codec: 'avc',
        quality: new Quality({ bitrate: plan.bitrate }),
        keyFrameInterval: KEY_FRAME_SECS,
        allowTransformationMetadata: false,
      },
      audio: audioOptions,
    }),
  });
  if (!conversion.isValid || conversion.discardedTracks.some(({ track }) => track.isAudioTrack())) return undefined;
  let percent = 0;
  conversion.onProgress = (fraction) => {
    if (Math.round(fraction * 100) === percent) return;
    percent = Math.round(fraction * 100);
    onProgress(fraction);
  };
  await conversion.execute();
  if (!target.buffer) return undefined;
  return new File([target.buffer], replaceExtension(file.name, '.mp4'), { type: 'video/mp4' });
}

async function audioOptions(track: InputAudioTrack) {
  if (KEPT_AUDIO.has(await track.getCodec())) return {};
  const quality = new Quality({ bitrate: AUDIO_BITRATE });
  const codec = await getFirstEncodableAudioCodec(['aac', 'opus'], { quality });
  return codec ? { codec, quality } : {};
}

/** Takes the frame after one second, when most videos have properly begun. */
async function drawPoster(
  track: InputVideoTrack,
  duration: number,
  name: string,
): Promise<Pick<PreparedVideo, 'poster' | 'blurhash'>> {
  try {
    if (!(await track.canDecode())) return {};
    const sink = new CanvasSink(track, { width: POSTER_WIDTH_PX });
    const start = await track.getFirstTimestamp();
    const at = start + (duration > 2 ? 1 : Math.max(0, duration - start) / 2);
    const frame = (await sink.getCanvas(at)) ?? (await sink.getCanvas(start));
    if (!(frame?.canvas instanceof OffscreenCanvas)) return {};
    const picture = await frame.canvas.convertToBlob({ type: 'image/jpeg', quality: POSTER_QUALITY });
    const poster = new File([picture], replaceExtension(name, '.jpg'), { type: 'image/jpeg' });
    return { poster, blurhash: blurhashOf(frame.canvas) };
  } catch {
    return {}; // The video is sent without a preview.
  }
}

const MAX_BOXES = 64;

async function isFastStart(file: File): Promise<boolean> {
  const read = createFileReader(file);
  let at = 0;
  for (let boxes = 0; boxes < MAX_BOXES && at < file.size; boxes++) {
    const box = readIsoBox(await read(at, 16), 0, file.size, at);
    if (!box || box.type === 'mdat') return false;
    if (box.type === 'moov') return true;
    at = box.end;
  }
  return false;
}

const hasTags = ({ raw = {}, ...tags }: MetadataTags): boolean =>
  Object.keys(raw).length > 0 ||
  Object.values(tags).some(
    (value) => value !== undefined && value !== null && !(Array.isArray(value) && !value.length),
  );
