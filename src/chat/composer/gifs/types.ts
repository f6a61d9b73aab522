import type { Gif } from '#src/personal/gifs/gif.ts';

export interface GifService {
  readonly id: string;
  /** The name shown to users. */
  readonly name: string;
  /** An empty query returns trending GIFs. */
  readonly find: (query: string, signal?: AbortSignal) => Promise<readonly Gif[]>;
}
