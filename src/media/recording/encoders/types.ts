export type Bytes = Uint8Array<ArrayBuffer>;

export interface EncoderOptions {
  readonly sampleRate: number;
  readonly title: string;
}

export interface Patch {
  readonly at: number;
  readonly bytes: Bytes;
}

/** Encodes one voice while it is being recorded. */
export interface RecordingEncoder {
  /** The beginning of the file. */
  readonly start: () => Bytes;
  readonly write: (samples: Float32Array) => readonly Bytes[];
  /** The remaining bytes at the end, and the header with the final length. */
  readonly finish: () => { readonly tail?: Bytes; readonly patch: Patch };
}
