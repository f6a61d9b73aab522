import { getBuildConfig } from '#src/core/config/build-config.ts';
import { dropped, list, number, object, text, valueOf } from '#src/core/shapes.ts';
import type { Gif } from '#src/personal/gifs/gif.ts';
import { fetchJson, fileUrl, GIFS_A_QUERY, sizeOf } from './gif-answers.ts';
import type { GifService } from './types.ts';

const ITEM = object({
  i: text,
  ti: dropped(text),
  de: dropped(text),
  w: dropped(number),
  h: dropped(number),
  /** The available formats beside GIF. */
  f: dropped(list(text)),
  nsfw: dropped((input) => Boolean(input)),
});
const FORMATS = ['webm', 'mp4'];

const origin = (): string => getBuildConfig('GIFVERSE_ORIGIN') ?? '';

/** This service needs no API key. */
export const GIFVERSE: GifService = {
  id: 'gifverse',
  name: 'GIFverse',
  async find(query, signal) {
    const endpoint = query ? 'search' : 'trending';
    const url = new URL(`/api/v1/${endpoint}`, origin());
    url.searchParams.set('limit', String(GIFS_A_QUERY));
    url.searchParams.set('offset', '0');
    url.searchParams.set('sort', query ? 'relevant' : 'popular');
    if (query) url.searchParams.set('q', query);
    const answer = (await fetchJson(url, `GIFverse ${endpoint}`, signal)) as { readonly results?: unknown } | null;
    return Array.isArray(answer?.results) ? answer.results.flatMap(readItem) : [];
  },
};

function readItem(input: unknown): Gif[] {
  const item = valueOf(ITEM, input);
  if (!item || item.nsfw) return [];
  const { de, f, h, i: id, ti, w } = item;
  const addressOf = (name: string) => fileUrl(new URL(`/media/${encodeURIComponent(id)}/${name}`, origin()).href);
  const url = addressOf('original.gif');
  if (!url) return [];
  const previewSources = FORMATS.filter((format) => f?.includes(format) ?? true).flatMap((format) => {
    const src = addressOf(format);
    return src ? [{ src, type: `video/${format}` }] : [];
  });
  return [{ id, title: ti || de || '', url, previewSources, ...sizeOf(w, h) }];
}
