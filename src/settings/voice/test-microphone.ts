import { loudnessOf } from '#src/calls/audio/hear-voices.ts';

/** Makes speech at arm's length fill most of the scale. */
const LEVEL_FACTOR = 3;
const FFT_SIZE = 512;

export interface MicrophoneTest {
  /** Defaults to the system's microphone. */
  readonly deviceId?: string | undefined;
  /** Aborting ends the test. */
  readonly signal: AbortSignal;
  readonly onOpen: () => void;
  /** The level from 0 to 1, in each frame. */
  readonly onLevel: (level: number) => void;
}

/** Reports the level of the microphone without any processing. Rejects when it can't be opened. */
export async function testMicrophone({ deviceId, signal, onOpen, onLevel }: MicrophoneTest): Promise<void> {
  const microphone = await navigator.mediaDevices.getUserMedia({
    audio: {
      ...(deviceId && { deviceId: { exact: deviceId } }),
      echoCancellation: false,
      noiseSuppression: false,
      autoGainControl: false,
    },
  });
  const close = () => microphone.getTracks().forEach((track) => track.stop());
  if (signal.aborted) return close();
  onOpen();
  const context = new AudioContext();
  const analyser = new AnalyserNode(context, { fftSize: FFT_SIZE });
  context.createMediaStreamSource(microphone).connect(analyser);
  const samples = new Float32Array(analyser.fftSize);
  let frame = 0;
  const measure = () => {
    analyser.getFloatTimeDomainData(samples);
    onLevel(Math.min(1, LEVEL_FACTOR * loudnessOf(samples)));
    frame = requestAnimationFrame(measure);
  };
  measure();
  signal.addEventListener('abort', () => {
    cancelAnimationFrame(frame);
    close();
    void context.close();
  });
}
