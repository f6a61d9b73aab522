import { giveWay } from '#src/core/relay/in-slices.ts';

/** In characters. Creating a Blob copies the text, which takes a while for long ones. */
const PIECE_LENGTH = 2 ** 20;

/** Builds a file from many texts without blocking the page. */
export async function writeDocument(parts: Iterable<string>, type: string, signal: AbortSignal): Promise<Blob> {
  const pieces: Blob[] = [];
  let texts: string[] = [];
  let length = 0;
  const close = () => {
    pieces.push(new Blob(texts));
    texts = [];
    length = 0;
  };
  for (const part of parts) {
    texts.push(part);
    length += part.length;
    if (length >= PIECE_LENGTH) close();
    await giveWay();
    signal.throwIfAborted();
  }
  close();
  return new Blob(pieces, { type });
}
