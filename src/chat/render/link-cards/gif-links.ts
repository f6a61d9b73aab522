// GIF pages, and the URLs of their videos.
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { SERVICES } from './services.ts';

const { giphy, tenor } = SERVICES;

export function giphyVideoUrl({ hostname, pathname }: URL): string | undefined {
  if (hostname.replace(/^www\./, '') !== giphy.site) return undefined;
  const [, id] = /^\/(?:gifs|stickers)\/(?:[^/]*-)?([A-Za-z\d]+)\/?$/.exec(pathname) ?? [];
  return id && `${giphy.media}/media/${id}/giphy.mp4`;
}

export const isTenorViewPage = ({ hostname, pathname }: URL): boolean =>
  hostname.replace(/^www\./, '') === tenor.site && /^\/(?:[a-z]{2}(?:-[A-Z]{2})?\/)?view\/[^/]+/.test(pathname);

/** Derives the video's URL from that of the page's still image, which may be proxied. */
export function tenorVideoUrl(picture: string | undefined): string | undefined {
  const url = picture ? parseUrl(picture) : undefined;
  if (!url) return undefined;
  const [inner = ''] = /https?:\/\/.+$/.exec(decodePath(url.pathname)) ?? [];
  return tenorFilmOf(url) ?? tenorFilmOf(parseUrl(inner));
}

function tenorFilmOf(url: URL | undefined): string | undefined {
  if (!url || !/^(?:c|media\d*)\./.test(url.hostname) || !url.hostname.endsWith(`.${tenor.site}`)) return undefined;
  const [, id, name] = /^(?:\/m)?\/([\w-]{12})[\w-]{4}\/([^/]+)\.\w+$/i.exec(url.pathname) ?? [];
  return id && `${tenor.media}/${id}AAPo/${name}.mp4`;
}

function decodePath(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return '';
  }
}
