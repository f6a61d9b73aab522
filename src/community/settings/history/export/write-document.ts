import { giveWay } from '#src/core/relay/in-slices.ts';

/** In characters. Browsers copy a text when a file is made of it, and a long one takes them a while. */
const PIECE_LENGTH = 2 ** 20;

/** One file of many texts. The page goes on drawing meanwhile. */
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
