const REACH = 40;

/** Keeps every fourth sample, after removing the frequencies that would cause aliasing. */
export function quarterRate(sound: Float32Array): Float32Array<ArrayBuffer> {
  const taps = lowPassTaps();
  const result = new Float32Array(Math.ceil(sound.length / 4));
  for (let at = 0; at < result.length; at++) {
    const newest = 4 * at + REACH;
    const last = Math.min(2 * REACH, newest);
    let sum = 0;
    for (let tap = Math.max(0, newest - sound.length + 1); tap <= last; tap++) sum += taps[tap]! * sound[newest - tap]!;
    result[at] = sum;
  }
  return result;
}

/** A sinc function with a Kaiser window, whose beta is 5. */
function lowPassTaps(): Float64Array {
  const taps = Float64Array.from({ length: 2 * REACH + 1 }, (_, tap) => {
    const x = (Math.PI * (tap - REACH)) / 4;
    const sinc = x === 0 ? 1 : Math.sin(x) / x;
    return sinc * (bessel(5 * Math.sqrt(1 - (tap / REACH - 1) ** 2)) / bessel(5));
  });
  const sum = taps.reduce((total, tap) => total + tap, 0);
  return taps.map((tap) => tap / sum);
}

/** The modified Bessel function of the first kind, of order 0. */
function bessel(z: number): number {
  let sum = 1;
  let root = 1;
  for (let r = 1; r < 50; r++) {
    root *= z / 2 / r;
    sum += root * root;
    if (root * root < 1e-12 * sum) break;
  }
  return sum;
}

/** A first-order high-pass filter. Works in place. */
export function cutBelow(sound: Float32Array, hertz: number, rate: number): void {
  const k = Math.tan((Math.PI * hertz) / rate);
  let x1 = 0;
  let y1 = 0;
  for (let at = 0; at < sound.length; at++) {
    const x = sound[at]!;
    y1 = (x - x1) / (1 + k) - ((k - 1) / (k + 1)) * y1;
    x1 = x;
    sound[at] = y1;
  }
}

/** A second-order low-pass filter (Butterworth). Works in place. */
export function cutAbove(sound: Float32Array, hertz: number, rate: number): void {
  const k = Math.tan((Math.PI * hertz) / rate);
  const norm = 1 / (1 + k * Math.SQRT2 + k * k);
  const a1 = 2 * (k * k - 1) * norm;
  const a2 = (1 - k * Math.SQRT2 + k * k) * norm;
  let [x1, x2, y1, y2] = [0, 0, 0, 0];
  for (let at = 0; at < sound.length; at++) {
    const x = sound[at]!;
    const y = k * k * norm * (x + 2 * x1 + x2) - a1 * y1 - a2 * y2;
    [x2, x1, y2, y1] = [x1, x, y1, y];
    sound[at] = y;
  }
}
