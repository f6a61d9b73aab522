export const isGifBytes = (bytes: Uint8Array): boolean =>
  [0x47, 0x49, 0x46, 0x38].every((byte, at) => bytes[at] === byte); // "GIF8"
