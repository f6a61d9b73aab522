import { every, steadyMs } from '#src/core/clock.ts';
import {
  downsamplePeaks,
  MAX_VOICE_SECONDS,
  preferredVoiceMime,
  VOICE_WAVEFORM_BARS,
  voiceBitrateFor,
  type VoiceRecording,
} from './voice-recording.ts';

const CHUNK_MS = 250;
const SAMPLE_MS = 100;
const FFT_SIZE = 256;
/** Speech close to a microphone reaches the maximum. */
const LEVEL_FACTOR = 333;

export interface VoiceRecorderOptions {
  /** Aborting releases the microphone at any time and discards the recording. */
  readonly signal: AbortSignal;
  /** Called ten times per second. */
  readonly onLevel: (seconds: number, levels: readonly number[]) => void;
}

export interface VoiceRecorder {
  readonly stop: () => void;
  /**
   * Resolves when the recording is stopped, reaches its maximum length or loses its microphone; never if it is aborted.
   */
  readonly recording: Promise<VoiceRecording>;
}

export const canRecordVoice = (): boolean =>
  typeof MediaRecorder !== 'undefined' && navigator.mediaDevices?.getUserMedia !== undefined;

/** Rejects if there is no microphone or access is denied. */
export async function recordVoice(options: VoiceRecorderOptions): Promise<VoiceRecorder> {
  const microphone = await navigator.mediaDevices.getUserMedia({ audio: true });
  try {
    options.signal.throwIfAborted();
    return record(microphone, options);
  } catch (error) {
    closeMicrophone(microphone);
    throw error;
  }
}

const closeMicrophone = (microphone: MediaStream): void => microphone.getTracks().forEach((track) => track.stop());

function record(microphone: MediaStream, { signal, onLevel }: VoiceRecorderOptions): VoiceRecorder {
  // Comes first because some browsers reject it, and then nothing else needs cleaning up.
  const mimeType = preferredVoiceMime((mime) => MediaRecorder.isTypeSupported(mime));
  const recorder = new MediaRecorder(microphone, { mimeType, audioBitsPerSecond: voiceBitrateFor(mimeType) });
  recorder.start(CHUNK_MS);
  const context = new AudioContext();
  const analyser = new AnalyserNode(context, { fftSize: FFT_SIZE });
  context.createMediaStreamSource(microphone).connect(analyser);
  const samples = new Uint8Array(analyser.fftSize);

  const chunks: Blob[] = [];
  let levels: readonly number[] = [];
  const startedMs = steadyMs();
  const seconds = () => (steadyMs() - startedMs) / 1000;
  const stop = () => {
    if (recorder.state === 'recording') recorder.stop();
  };
  const stopSampling = every(SAMPLE_MS, () => {
    analyser.getByteTimeDomainData(samples);
    levels = [...levels, levelOf(samples)];
    onLevel(seconds(), levels);
    if (seconds() >= MAX_VOICE_SECONDS) stop();
  });
  const release = () => {
    stopSampling();
    closeMicrophone(microphone);
    void context.close();
  };
  recorder.ondataavailable = ({ data }) => {
    if (data.size > 0) chunks.push(data);
  };
  const recording = new Promise<VoiceRecording>((resolve) => {
    recorder.onstop = () => {
      signal.removeEventListener('abort', discard);
      release();
      const audio = new Blob(chunks, { type: mimeType });
      resolve({ audio, seconds: seconds(), waveform: downsamplePeaks(levels, VOICE_WAVEFORM_BARS) });
    };
  });
  const discard = () => {
    recorder.onstop = release;
    stop();
  };
  signal.addEventListener('abort', discard, { once: true });
  return { stop, recording };
}

/** The loudness from 0 to 100: the root mean square of the samples, whose zero is at 128. */
function levelOf(samples: Uint8Array): number {
  const square = samples.reduce((sum, byte) => sum + ((byte - 128) / 128) ** 2, 0);
  return Math.min(100, Math.round(Math.sqrt(square / samples.length) * LEVEL_FACTOR));
}
