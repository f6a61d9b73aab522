// Profile pictures for the members: a sky, a sun and two hills, in colours derived from the public key.
import { crc32, deflateSync } from 'node:zlib';

const SIZE = 128;

type Colour = readonly [red: number, green: number, blue: number];

/** Also draws banners, if the width is larger than the height. */
export function drawPortrait(pubkey: string, width = SIZE, height = SIZE): Uint8Array {
  const traits = Buffer.from(pubkey, 'hex');
  // Maps a byte of the key to 0 to 1. A byte that a short key lacks counts as 0, so drawing still
  // works.
  const trait = (index: number) => (traits[index] ?? 0) / 255;
  const hue = trait(0) * 360;
  const sky = colour(hue, 0.55, 0.62);
  const dusk = colour(hue + 40, 0.7, 0.78);
  const sun = colour(hue + 180, 0.85, 0.8);
  const hills = [colour(hue + 20, 0.4, 0.38), colour(hue + 10, 0.45, 0.22)] as const;
  const sunX = 0.25 + trait(1) * 0.5;
  const sunY = 0.25 + trait(2) * 0.25;
  const sunRadius = 0.12 + trait(3) * 0.12;
  const colourAt = (x: number, y: number) => {
    // Heights are shares measured from the top. This edge lies between 0.54 and 0.70 and the near
    // one between 0.68 and 0.88. They can cross, so the near hill is tested first and covers the
    // far one.
    const far = 0.62 + 0.08 * Math.sin(x * 5 + trait(4) * 6);
    const near = 0.78 + 0.1 * Math.sin(x * 4 + trait(5) * 6);
    if (y > near) return hills[1];
    if (y > far) return hills[0];
    // `x` is a share of the width and `y` of the height, so the horizontal distance is scaled to
    // keep the sun round on wide banners.
    return Math.hypot(((x - sunX) * width) / height, y - sunY) < sunRadius ? sun : mix(sky, dusk, y / far);
  };
  return encodePng(colourAt, width, height);
}

function encodePng(colourAt: (x: number, y: number) => Colour, width: number, height: number): Uint8Array {
  // Each row starts with a byte for its filter, which stays 0 for none. A width of 128 gives 385
  // bytes.
  const row = 1 + width * 3;
  const rows = Buffer.alloc(height * row);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) rows.set(colourAt(x / width, y / height), y * row + 1 + x * 3);
  }
  // The last three bytes stay 0: standard compression, standard filtering, no interlacing.
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header.set([8, 2], 8); // eight bits a channel, three channels
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
  return Buffer.concat([signature, pngChunk('IHDR', header), pngChunk('IDAT', deflateSync(rows)), pngChunk('IEND')]);
}

/** Encodes a chunk of a PNG file. */
export function pngChunk(type: string, data: Uint8Array = Buffer.alloc(0)): Buffer {
  // The checksum covers the type and the data but not the length, so these two are joined first.
  // An empty chunk has 12 bytes in all.
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data]);
  const framed = Buffer.alloc(body.length + 8);
  framed.writeUInt32BE(data.length, 0);
  framed.set(body, 4);
  framed.writeUInt32BE(crc32(body), body.length + 4);
  return framed;
}

/**
 * Converts hue in degrees, saturation and value to RGB. The remainder by 6 wraps hues above 360,
 * which the callers' offsets can produce. For hue 0, saturation 0.55 and value 0.62, red keeps the
 * full value and the others lose 55% of it: 158, 71, 71.
 */
function colour(hue: number, saturation: number, value: number): Colour {
  const channel = (offset: number) => {
    const k = (offset + hue / 60) % 6;
    return Math.round(255 * (value - value * saturation * Math.max(0, Math.min(k, 4 - k, 1))));
  };
  return [channel(5), channel(3), channel(1)];
}

const mix = (a: Colour, b: Colour, share: number): Colour => {
  const channel = (index: 0 | 1 | 2) => Math.round(a[index] + (b[index] - a[index]) * share);
  return [channel(0), channel(1), channel(2)];
};
