// Runs on the audio thread. Passes one voice, or all of them together, to the worker that writes the file.
import { RECORD_TAP, type RecordTapMessage, type RecordTapOrder } from './types.ts';

declare const currentFrame: number;
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void;
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}

const PIECE = 4_096;

class RecordTap extends AudioWorkletProcessor {
  readonly #samples = new Float32Array(PIECE);
  #filled = 0;
  /** Frame of the first buffered sample. */
  #start = 0;
  /** The frame after the last received sample. */
  #next = -1;
  #out: MessagePort | undefined;
  #isStopped = false;

  constructor() {
    super();
    this.port.onmessage = ({ data }: MessageEvent<RecordTapOrder>) => {
      if ('port' in data) this.#out = data.port;
      else this.#stop();
    };
  }

  /** Returns false to stop. While there is no voice, there is no channel. */
  process([input]: readonly (readonly Float32Array[])[]): boolean {
    const samples = input?.[0];
    if (this.#isStopped) return false;
    if (!samples) return true;
    if (currentFrame !== this.#next) this.#flush();
    if (this.#filled === 0) this.#start = currentFrame;
    for (let done = 0; done < samples.length;) {
      const piece = samples.subarray(done, done + PIECE - this.#filled);
      this.#samples.set(piece, this.#filled);
      this.#filled += piece.length;
      done += piece.length;
      if (this.#filled === PIECE) this.#flush();
    }
    this.#next = currentFrame + samples.length;
    return true;
  }

  #flush(): void {
    if (this.#filled === 0) return;
    const d = this.#samples.slice(0, this.#filled);
    this.#out?.postMessage({ f: this.#start, d } satisfies RecordTapMessage, [d.buffer]);
    this.#start += this.#filled;
    this.#filled = 0;
  }

  #stop(): void {
    this.#flush();
    this.#out?.postMessage({ done: true } satisfies RecordTapMessage);
    this.#isStopped = true;
  }
}

registerProcessor(RECORD_TAP, RecordTap);
