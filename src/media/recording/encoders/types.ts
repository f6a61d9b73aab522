export type Bytes = Uint8Array<ArrayBuffer>;

export interface EncoderOptions {
  readonly sampleRate: number;
  readonly title: string;
}

export interface Patch {
  readonly at: number;
  readonly bytes: Bytes;
}

/** Turns one voice into the bytes of a file, as it comes. */
export interface RecordingEncoder {
  /** What the file begins with. */
  readonly start: () => Bytes;
  readonly write: (samples: Float32Array) => readonly Bytes[];
  /** What still belongs at the end, and the header as it must be now that the length is known. */
  readonly finish: () => { readonly tail?: Bytes; readonly patch: Patch };
}
