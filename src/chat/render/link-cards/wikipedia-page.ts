import { number, object, optional, text } from '#src/core/shapes.ts';
import { fetchJson } from './fetch-json.ts';
import type { FindEmbed } from './rich-embed.ts';
import { SERVICES } from './services.ts';

const picture = optional(object({ source: text, width: optional(number), height: optional(number) }));
const summary = object({
  title: text,
  description: optional(text),
  extract: optional(text),
  thumbnail: picture,
  originalimage: picture,
});

export function parseWikipediaUrl({ hostname, pathname }: URL) {
  const [, title] = /^\/wiki\/([^/]+)$/.exec(pathname) ?? [];
  const suffix = `.${SERVICES.wikipedia.site}`;
  const lang = hostname.endsWith(suffix) ? hostname.slice(0, -suffix.length).replace(/\.m$/, '') : '';
  return title && lang !== 'www' && /^[a-z][a-z\d-]*$/.test(lang) ? { lang, title } : undefined;
}

export const findWikipediaPage: FindEmbed = (url) => {
  const link = parseWikipediaUrl(url);
  const api = link && `https://${link.lang}.${SERVICES.wikipedia.site}/api/rest_v1/page/summary/${link.title}`;
  return api ? (signal) => fetchSummary(api, signal) : undefined;
};

async function fetchSummary(api: string, signal: AbortSignal) {
  const answer = await fetchJson(api, summary, signal);
  if (!answer) return null;
  const { title, description, extract, thumbnail, originalimage } = answer;
  const image = thumbnail ?? originalimage;
  return {
    provider: 'Wikipedia',
    title,
    author: description ? { name: description } : undefined,
    description: extract?.trim() || undefined,
    images: image
      ? [{ thumb: image.source, full: originalimage?.source, width: image.width, height: image.height }]
      : [],
  };
}
