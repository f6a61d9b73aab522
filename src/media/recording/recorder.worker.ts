// Writes a recording: one file for each voice, all with the same length and clock. The sound comes directly from the
// audio thread.
import { sleep } from '#src/core/clock.ts';
import { CALL_RECORDINGS_FOLDER } from '#src/core/names/databases.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { auEncoder } from './encoders/au-encoder.ts';
import { flacEncoder } from './encoders/flac/flac-encoder.ts';
import type { EncoderOptions } from './encoders/types.ts';
import { wavEncoder } from './encoders/wav-encoder.ts';
import { FileSink } from './file-sink.ts';
import type { RecordingFormat } from './formats.ts';
import { noteLine, NOTES_FILE } from './recording-notes.ts';
import { repairRecording } from './repair-recording.ts';
import { TrackTimeline } from './track-timeline.ts';
import type { RecorderWorkerAnswer, RecorderWorkerMessage, RecordTapMessage, StagedRecordingFile } from './types.ts';

declare const self: DedicatedWorkerGlobalScope;

type Message<Type> = Extract<RecorderWorkerMessage, { type: Type }>;

interface TrackWriter {
  readonly write: (samples: Float32Array<ArrayBuffer>) => Promise<void> | void;
  readonly finish: () => Promise<void> | void;
}

interface Track extends StagedRecordingFile {
  readonly timeline: TrackTimeline;
  /** Runs the tasks one after another. */
  queue: Promise<void>;
  sink?: FileSink;
  writer?: TrackWriter;
  /** Whether its file has no valid end. */
  isBroken: boolean;
  readonly drained: Promise<void>;
}

/** The last samples take a moment to arrive. Participants who have left don't send any. */
const DRAIN_MS = 2_000;
const SILENCE = new Float32Array(48_000);

const ENCODERS = { wav: wavEncoder, au: auEncoder, flac: flacEncoder };

const tracks = new Map<string, Track>();
let folder: FileSystemDirectoryHandle | undefined;
let [recordingId, format, sampleRate, startFrame]: [string, RecordingFormat, number, number] = ['', 'flac', 48_000, 0];
let notes: FileSink | undefined;
let hasFailed = false;

const answer = (message: RecorderWorkerAnswer) => self.postMessage(message);

/** Reports only the first failure. What was recorded before can still be finished. */
function fail(error: unknown): void {
  if (hasFailed) return;
  hasFailed = true;
  const quota = error instanceof DOMException && error.name === 'QuotaExceededError';
  answer({ type: 'error', message: reasonOf(error), quota });
}

self.onmessage = ({ data }: MessageEvent<RecorderWorkerMessage>) => void handle(data).catch(fail);

async function handle(message: RecorderWorkerMessage): Promise<void> {
  if (message.type === 'init') await init(message);
  if (message.type === 'start') start(message);
  if (message.type === 'track') addTrack(message);
  if (message.type === 'stop') await stop(message);
  if (message.type === 'abort') await abort();
  if (message.type === 'repair') await repair(message);
}

async function init({ id, ...settings }: Message<'init'>): Promise<void> {
  ({ format, sampleRate } = settings);
  recordingId = id;
  folder = await openFolder(id);
  // Some browsers open the folder, but then refuse to write.
  notes = await openSink(NOTES_FILE);
  answer({ type: 'ready' });
}

function start(message: Message<'start'>): void {
  ({ startFrame } = message);
  note(noteLine(message.label));
}

function note(line: Uint8Array<ArrayBuffer>): void {
  notes?.append(line);
  notes?.file.flush();
}

function addTrack({ key, title, port }: Message<'track'>): void {
  if (tracks.has(key)) return;
  const drained = Promise.withResolvers<void>();
  const staged = `${tracks.size}.${format}`;
  const track: Track = {
    staged,
    title,
    drained: drained.promise,
    timeline: new TrackTimeline(),
    queue: Promise.resolve(),
    isBroken: false,
  };
  tracks.set(key, track);
  enqueue(track, () => openTrack(track));
  port.onmessage = ({ data }: MessageEvent<RecordTapMessage>) => {
    if ('d' in data)
      return enqueue(track, () => place(track, data.f - startFrame, data.d as Float32Array<ArrayBuffer>));
    drained.resolve();
    port.close();
  };
}

function enqueue(track: Track, work: () => Promise<void>): void {
  track.queue = track.queue
    .then(() => (hasFailed ? undefined : work()))
    .catch((error: unknown) => {
      track.isBroken = true;
      fail(error);
    });
}

async function openTrack(track: Track): Promise<void> {
  const sink = await openSink(track.staged);
  track.sink = sink;
  track.writer = await openWriter(sink, { sampleRate, title: track.title });
  note(noteLine({ staged: track.staged, title: track.title }));
}

async function openWriter(sink: FileSink, options: EncoderOptions): Promise<TrackWriter> {
  if (format === 'opus') {
    const { openOpusWriter } = await import('./encoders/opus-writer.ts');
    return openOpusWriter(options, (offset, bytes) => sink.writeAt(offset, bytes));
  }
  const encoder = ENCODERS[format](options);
  sink.append(encoder.start());
  return {
    write(samples) {
      for (const bytes of encoder.write(samples)) sink.append(bytes);
    },
    finish() {
      const { tail, patch } = encoder.finish();
      if (tail) sink.append(tail);
      sink.writeAt(patch.at, patch.bytes);
    },
  };
}

async function place(track: Track, at: number, samples: Float32Array<ArrayBuffer>): Promise<void> {
  const placement = track.timeline.place(at, samples.length);
  if (!placement) return;
  await writeSilence(track, placement.silence);
  await track.writer?.write(samples.slice(placement.skip));
}

async function writeSilence({ writer }: Track, samples: number): Promise<void> {
  for (let left = samples; left > 0; left -= SILENCE.length) {
    await writer?.write(SILENCE.subarray(0, left));
  }
}

async function stop({ endFrame }: Message<'stop'>): Promise<void> {
  const total = Math.max(0, endFrame - startFrame);
  await Promise.all([...tracks.values()].map(({ drained }) => Promise.race([drained, sleep(DRAIN_MS)])));
  const files: StagedRecordingFile[] = [];
  for (const track of tracks.values()) {
    enqueue(track, () => writeSilence(track, track.timeline.pad(total)));
    await track.queue;
    if (await finish(track)) files.push({ staged: track.staged, title: track.title });
  }
  notes?.close();
  answer({ type: 'stopped', files });
}

/** Whether there is anything to keep. */
async function finish(track: Track): Promise<boolean> {
  const { sink } = track;
  try {
    return sink !== undefined && ((await endFile(track)) || repairRecording(sink.file, format));
  } catch (error) {
    fail(error);
    return false;
  } finally {
    sink?.close();
  }
}

/** Whether the file has a valid end now. */
async function endFile({ isBroken, writer }: Track): Promise<boolean> {
  if (isBroken) return false;
  try {
    await writer?.finish();
    return true;
  } catch (error) {
    fail(error);
    return false;
  }
}

async function abort(): Promise<void> {
  hasFailed = true;
  for (const sink of [notes, ...[...tracks.values()].map((track) => track.sink)]) {
    try {
      sink?.close();
    } catch {
      // The file is deleted anyway.
    }
  }
  const recordings = await openFolder();
  await recordings.removeEntry(recordingId, { recursive: true });
}

async function repair({ id, files, ...settings }: Message<'repair'>): Promise<void> {
  folder = await openFolder(id);
  const whole: StagedRecordingFile[] = [];
  for (const file of files) {
    const { file: staged } = await openSink(file.staged);
    if (repairRecording(staged, settings.format)) whole.push(file);
    staged.close();
  }
  answer({ type: 'stopped', files: whole });
}

/** The folder of one recording, or of all recordings. */
async function openFolder(id?: string): Promise<FileSystemDirectoryHandle> {
  const root = await navigator.storage.getDirectory();
  const recordings = await root.getDirectoryHandle(CALL_RECORDINGS_FOLDER, { create: true });
  return id === undefined ? recordings : recordings.getDirectoryHandle(id, { create: true });
}

async function openSink(name: string): Promise<FileSink> {
  if (!folder) throw new Error('The recording has no folder yet');
  const handle = await folder.getFileHandle(name, { create: true });
  return new FileSink(await handle.createSyncAccessHandle());
}
