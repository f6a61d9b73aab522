import type { Gif } from '#src/personal/gifs/gif.ts';

export interface GifService {
  readonly id: string;
  /** As people know it. */
  readonly name: string;
  /** Without a query what many people send now. */
  readonly find: (query: string, signal?: AbortSignal) => Promise<readonly Gif[]>;
}
