// Types for the parts of the package that are used here. It has none of its own.
declare module 'gifenc' {
  export type Color = [red: number, green: number, blue: number];

  export interface FrameOptions {
    readonly palette?: readonly (readonly number[])[];
    readonly delay?: number;
    /** For the first frame only. -1 writes no loop count. */
    readonly repeat?: number;
    readonly transparent?: boolean;
    readonly transparentIndex?: number;
  }

  export function GIFEncoder(): {
    writeFrame(indexes: Uint8Array, width: number, height: number, options?: FrameOptions): void;
    finish(): void;
    bytes(): Uint8Array<ArrayBuffer>;
  };
  export function quantize(
    rgba: Uint8Array | Uint8ClampedArray,
    maxColors: number,
    options?: { format: 'rgb565' },
  ): Color[];
  export function applyPalette(
    rgba: Uint8Array | Uint8ClampedArray,
    palette: readonly (readonly number[])[],
    format: 'rgb565',
  ): Uint8Array<ArrayBuffer>;
}
