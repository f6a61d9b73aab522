// A single recording: an audio graph with a tap for each voice, and a worker that writes the files.
import type { RecordingExport } from '#src/media/recording/export-recording.ts';
import type { RecordingFormat } from '#src/media/recording/formats.ts';
// eslint-disable-next-line import/default -- the build puts the file's address there
import tapUrl from '#src/media/recording/record-tap.worker.ts?worker&url';
import { claimRecording } from '#src/media/recording/staged-recordings.ts';
import {
  RECORD_TAP,
  type RecorderWorkerAnswer,
  type RecorderWorkerMessage,
  type RecordingLabel,
  type RecordTapOrder,
  type StagedRecordingFile,
} from '#src/media/recording/types.ts';
import type { RecordingMode } from './recording-settings.ts';
import type { RecordingSource } from './recording-sources.ts';
import { RECORDING_SAMPLE_RATE } from './recording-support.ts';

export class RecordingError extends Error {
  /** The device has run out of storage. */
  readonly quota: boolean;

  constructor(message: string, quota = false) {
    super(message);
    this.quota = quota;
  }
}

const MIXDOWN = { key: 'mixdown', title: 'Mixdown' };
/** Gives the worker time to delete the files. */
const ABORT_MS = 2_000;

export class CallRecording {
  readonly id = crypto.randomUUID();
  readonly #mode: RecordingMode;
  readonly #format: RecordingFormat;
  readonly #context = new AudioContext({ sampleRate: RECORDING_SAMPLE_RATE, latencyHint: 'playback' });
  /** A silent output, because browsers only process nodes that are connected to one. */
  readonly #sink = new GainNode(this.#context, { gain: 0 });
  readonly #worker = new Worker(new URL('../../media/recording/recorder.worker.ts', import.meta.url), {
    type: 'module',
    name: 'recorder',
  });
  readonly #taps = new Map<string, AudioWorkletNode>();
  readonly #attached = new Map<string, { readonly track: MediaStreamTrack; readonly node: AudioNode }>();
  readonly #ready = Promise.withResolvers<void>();
  readonly #stopped = Promise.withResolvers<readonly StagedRecordingFile[]>();
  #onFailure: ((error: RecordingError) => void) | undefined;
  #isStopped = false;
  #isDeviceFull = false;

  private constructor(mode: RecordingMode, format: RecordingFormat) {
    this.#mode = mode;
    this.#format = format;
    this.#sink.connect(this.#context.destination);
    this.#worker.onmessage = ({ data }: MessageEvent<RecorderWorkerAnswer>) => {
      if (data.type === 'ready') this.#ready.resolve();
      if (data.type === 'stopped') this.#stopped.resolve(data.files);
      if (data.type === 'error') this.#fail(new RecordingError(data.message, data.quota));
    };
    this.#worker.onerror = ({ message }) => {
      const error = new RecordingError(message);
      this.#fail(error);
      this.#stopped.reject(error);
    };
    // Prevents unhandled rejections; whoever awaits these promises still gets the error.
    for (const { promise } of [this.#ready, this.#stopped]) promise.catch(() => {});
  }

  /** Prepares everything without recording yet. */
  static async prepare(mode: RecordingMode, format: RecordingFormat): Promise<CallRecording> {
    const recording = new CallRecording(mode, format);
    try {
      await recording.#open();
      return recording;
    } catch (error) {
      recording.abort();
      throw error instanceof RecordingError ? error : new RecordingError(String(error));
    }
  }

  async #open(): Promise<void> {
    await claimRecording(this.id);
    await Promise.all([this.#context.audioWorklet.addModule(tapUrl), this.#context.resume()]);
    this.#post({ type: 'init', id: this.id, format: this.#format, sampleRate: RECORDING_SAMPLE_RATE });
    await this.#ready.promise;
  }

  /** `onFailure` is called at most once. `stop` still returns what had been recorded by then. */
  begin(label: RecordingLabel, onFailure: (error: RecordingError) => void): void {
    this.#onFailure = onFailure;
    this.#post({ type: 'start', startFrame: this.#frame(), label });
    if (this.#mode === 'mixdown') this.#ensureTap(MIXDOWN);
  }

  /** People who aren't in the list are no longer recorded. Their track is silent until they return. */
  setSources(sources: readonly RecordingSource[]): void {
    if (this.#isStopped) return;
    const tracks = new Map(sources.map(({ key, track }) => [key, track]));
    for (const [key, { node, track }] of this.#attached) {
      if (tracks.get(key) === track && track.readyState === 'live') continue;
      node.disconnect();
      this.#attached.delete(key);
    }
    for (const source of sources) {
      if (!this.#attached.has(source.key) && source.track.readyState === 'live') this.#attach(source);
    }
  }

  #attach(source: RecordingSource): void {
    const { key, track } = source;
    const node = this.#context.createMediaStreamSource(new MediaStream([track]));
    node.connect(this.#ensureTap(this.#mode === 'mixdown' ? MIXDOWN : source));
    this.#attached.set(key, { track, node });
  }

  capturing(): ReadonlySet<string> {
    return new Set(this.#attached.keys());
  }

  /** Returns the files as stored on the device. */
  async stop(): Promise<Pick<RecordingExport, 'files' | 'isDeviceFull'>> {
    if (this.#isStopped) throw new RecordingError('already stopped');
    this.#detachAll();
    const endFrame = this.#frame();
    for (const { port } of this.#taps.values()) port.postMessage({ flush: true } satisfies RecordTapOrder);
    this.#post({ type: 'stop', endFrame });
    try {
      return { files: await this.#stopped.promise, isDeviceFull: this.#isDeviceFull };
    } finally {
      this.#tearDown();
    }
  }

  /** Stops and deletes everything. */
  abort(): void {
    this.#detachAll();
    this.#post({ type: 'abort' });
    setTimeout(() => this.#tearDown(), ABORT_MS);
  }

  #detachAll(): void {
    this.setSources([]);
    this.#isStopped = true;
  }

  #ensureTap({ key, title }: Pick<RecordingSource, 'key' | 'title'>): AudioWorkletNode {
    const existing = this.#taps.get(key);
    if (existing) return existing;
    const node = new AudioWorkletNode(this.#context, RECORD_TAP, {
      numberOfInputs: 1,
      numberOfOutputs: 1,
      outputChannelCount: [1],
      channelCount: 1,
      channelCountMode: 'explicit',
      channelInterpretation: 'speakers',
    });
    node.connect(this.#sink);
    // Connects the audio thread directly to the worker, so that a busy page doesn't lose sound.
    const { port1, port2 } = new MessageChannel();
    node.port.postMessage({ port: port1 } satisfies RecordTapOrder, [port1]);
    this.#post({ type: 'track', key, title, port: port2 }, [port2]);
    this.#taps.set(key, node);
    return node;
  }

  #frame(): number {
    return Math.round(this.#context.currentTime * RECORDING_SAMPLE_RATE);
  }

  #post(message: RecorderWorkerMessage, transfer: Transferable[] = []): void {
    this.#worker.postMessage(message, transfer);
  }

  #fail(error: RecordingError): void {
    this.#isDeviceFull ||= error.quota;
    this.#ready.reject(error);
    this.#onFailure?.(error);
    this.#onFailure = undefined;
  }

  #tearDown(): void {
    this.#sink.disconnect();
    this.#worker.terminate();
    void this.#context.close();
  }
}
