// Standard Base64 with padding, fast enough for whole files.
const CHUNK = 32_768; // Spreading more arguments can overflow the call stack.

export function bytesToBase64(bytes: Uint8Array): string {
  let characters = '';
  for (let start = 0; start < bytes.length; start += CHUNK) {
    characters += String.fromCharCode(...bytes.subarray(start, start + CHUNK));
  }
  return btoa(characters);
}

/** The file as a `data:` URL, for storage that only takes text. */
export const asDataUrl = async (file: Blob): Promise<string> =>
  `data:${file.type};base64,${bytesToBase64(new Uint8Array(await file.arrayBuffer()))}`;

/** Throws when the text isn't valid Base64. */
export function base64ToBytes(text: string): Uint8Array<ArrayBuffer> {
  const characters = atob(text);
  const bytes = new Uint8Array(characters.length);
  // `Uint8Array.from` takes about ten times as long.
  for (let index = 0; index < bytes.length; index++) bytes[index] = characters.charCodeAt(index);
  return bytes;
}
