import { loadRnnoise, RnnoiseWorkletNode } from '@sapphi-red/web-noise-suppressor';
import filterUrl from '@sapphi-red/web-noise-suppressor/rnnoise.wasm?url';
import fastFilterUrl from '@sapphi-red/web-noise-suppressor/rnnoise_simd.wasm?url';
// oxlint-disable-next-line import/default -- asked for its address, every file has one
import workletUrl from '@sapphi-red/web-noise-suppressor/rnnoiseWorklet.js?url';
import type { AudioProcessorOptions, Track, TrackProcessor } from 'livekit-client';

type AudioProcessor = TrackProcessor<Track.Kind.Audio, AudioProcessorOptions>;

/** The audio graph that filters one microphone. */
interface FilterGraph {
  readonly context: AudioContext;
  readonly source: MediaStreamAudioSourceNode;
  readonly filter: RnnoiseWorkletNode;
  readonly destination: MediaStreamAudioDestinationNode;
}

const worklets = new WeakMap<AudioContext, Promise<void>>();
/** The package's filter nodes are never garbage-collected, so they are reused for the next microphone. */
const idleFilters = new WeakMap<AudioContext, RnnoiseWorkletNode>();
let wasmBinary: Promise<ArrayBuffer> | undefined;

/** Runs while the media client uses it on a track, and switches over when the track gets another microphone. */
export function createRnnoiseProcessor(name: string): AudioProcessor {
  let context: AudioContext | undefined;
  let graph: FilterGraph | undefined;
  let starts = 0;

  async function start(options: AudioProcessorOptions): Promise<void> {
    // The client may leave this undefined, contrary to its types.
    context = (options.audioContext as AudioContext | undefined) ?? context;
    if (!context) throw new Error('rnnoise: missing AudioContext');
    const start = ++starts;
    const built = await buildGraph(context, options.track);
    // The track was stopped meanwhile or already has another microphone.
    if (start !== starts) return takeApart(built);
    graph = built;
    processor.processedTrack = graph.destination.stream.getAudioTracks()[0];
  }

  async function stop(): Promise<void> {
    starts++;
    if (graph) takeApart(graph);
    graph = undefined;
    processor.processedTrack = undefined;
  }

  const processor: AudioProcessor = {
    name,
    processedTrack: undefined,
    init: start,
    async restart(options) {
      await stop();
      await start(options);
    },
    destroy: stop,
  };
  return processor;
}

async function buildGraph(context: AudioContext, track: MediaStreamTrack): Promise<FilterGraph> {
  const [binary] = await Promise.all([loadFilter(), loadWorklet(context)]);
  const source = context.createMediaStreamSource(new MediaStream([track]));
  const filter = idleFilters.get(context) ?? new RnnoiseWorkletNode(context, { maxChannels: 1, wasmBinary: binary });
  idleFilters.delete(context);
  const destination = context.createMediaStreamDestination();
  for (const node of [filter, destination]) {
    node.channelCount = 1;
    node.channelCountMode = 'explicit';
    node.channelInterpretation = 'speakers';
  }
  source.connect(filter).connect(destination);
  return { context, source, filter, destination };
}

function takeApart({ context, source, filter, destination }: FilterGraph): void {
  for (const node of [source, filter, destination]) node.disconnect();
  idleFilters.set(context, filter);
}

/** Loads the filter once per page. After a failure, the next call tries again. */
function loadFilter(): Promise<ArrayBuffer> {
  wasmBinary ??= loadRnnoise({ url: filterUrl, simdUrl: fastFilterUrl }).catch((error: unknown) => {
    wasmBinary = undefined;
    throw error;
  });
  return wasmBinary;
}

/** Loads the worklet once per audio context. */
function loadWorklet(context: AudioContext): Promise<void> {
  const loading =
    worklets.get(context) ??
    context.audioWorklet.addModule(workletUrl).catch((error: unknown) => {
      worklets.delete(context);
      throw error;
    });
  worklets.set(context, loading);
  return loading;
}
