/** What to write so that a piece of sound stands at its moment. */
export interface Placement {
  /** Samples of silence before it. */
  readonly silence: number;
  /** Samples at its beginning that the file has already. */
  readonly skip: number;
}

/** Places the sound of a file on the clock that all files of a recording share. Counts samples from its beginning. */
export class TrackTimeline {
  #written = 0;

  /** Nothing when all of it is there already. */
  place(start: number, length: number): Placement | undefined {
    const written = this.#written;
    if (start + length <= written) return undefined;
    this.#written = start + length;
    return { silence: Math.max(0, start - written), skip: Math.max(0, written - start) };
  }

  /** The silence that is missing at the end. */
  pad(total: number): number {
    const silence = Math.max(0, total - this.#written);
    this.#written += silence;
    return silence;
  }
}
