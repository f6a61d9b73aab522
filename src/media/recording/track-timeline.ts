/** How to write a piece of sound so that it is at the right time. */
export interface Placement {
  /** Samples of silence before it. */
  readonly silence: number;
  /** Samples at its start that the file already contains. */
  readonly skip: number;
}

/**
 * Places the sound of a file on the clock that all files of a recording share. Counts samples from the start of the
 * recording.
 */
export class TrackTimeline {
  #written = 0;

  /** Undefined if the file already contains all of it. */
  place(start: number, length: number): Placement | undefined {
    const written = this.#written;
    if (start + length <= written) return undefined;
    this.#written = start + length;
    return { silence: Math.max(0, start - written), skip: Math.max(0, written - start) };
  }

  /** Returns how much silence is missing at the end. */
  pad(total: number): number {
    const silence = Math.max(0, total - this.#written);
    this.#written += silence;
    return silence;
  }
}
