// Fetches a page's own description for embedding (oEmbed). Two sites are asked directly. For all others, a service of
// this deployment is asked, so that they don't learn who sees their links.
import { linkPreviewUrl } from '#src/core/config/build-config.ts';
import { number, object, oneOf, optional, text, url as address, type ShapeValue } from '#src/core/shapes.ts';
import { parseUrl, withoutFragment } from '#src/core/urls/parse-url.ts';
import { fetchJson } from './fetch-json.ts';
import { oembedQuoteText } from './html-text.ts';
import type { RichEmbed } from './rich-embed.ts';
import { SERVICES } from './services.ts';

const oembedAnswer = object({
  type: oneOf('link', 'photo', 'video', 'rich'),
  version: optional(text),
  title: optional(text),
  author_name: optional(text),
  provider_name: optional(text),
  html: optional(text),
  author_url: optional(address),
  provider_url: optional(address),
  thumbnail_url: optional(address),
  url: optional(address),
  thumbnail_width: optional(number),
  thumbnail_height: optional(number),
  width: optional(number),
  height: optional(number),
});

export type OembedAnswer = ShapeValue<typeof oembedAnswer>;

export async function fetchLinkPreview(address: string, signal: AbortSignal): Promise<OembedAnswer | null> {
  const url = withoutFragment(address);
  for (const endpoint of [knownEndpoint(url), linkPreviewUrl(url)]) {
    const answer = endpoint && (await fetchJson(endpoint, oembedAnswer, signal));
    if (answer) return answer;
  }
  return null;
}

/** Whether the page's own site is asked. */
export const hasOembedOfItsOwn = (url: string): boolean => knownEndpoint(url) !== undefined;

function knownEndpoint(url: string): string | undefined {
  const { youtube, spotify } = SERVICES;
  const host = parseUrl(url)
    ?.hostname.replace(/^www\./, '')
    .replace(/^m\./, '');
  if (host === youtube.site || host === youtube.short) {
    return `${youtube.oembed}?${new URLSearchParams({ url, format: 'json' })}`;
  }
  return host === spotify.player ? `${spotify.oembed}?${new URLSearchParams({ url })}` : undefined;
}

export function oembedToEmbed(answer: OembedAnswer): RichEmbed | null {
  const { title, provider_name: provider, author_name: author, thumbnail_url: thumb } = answer;
  if (!title && !thumb) return null;
  const images = thumb ? [{ thumb, width: answer.thumbnail_width, height: answer.thumbnail_height }] : [];
  const post = provider === 'Reddit' ? parseRedditOembedTitle(title) : undefined;
  if (post) {
    return { provider, author: { name: post.subreddit }, title: post.title, images: post.mature ? [] : images };
  }
  return {
    provider,
    author: author && author !== title ? { name: author } : undefined,
    title,
    description: oembedQuoteText(answer.html),
    images,
  };
}

function parseRedditOembedTitle(title = '') {
  const [whole, mark, name, post = ''] =
    /^(\[Mature Content\] )?From the (\S+) community on Reddit: ([\s\S]+)$/.exec(title) ?? [];
  return whole ? { subreddit: `r/${name}`, title: post.trim(), mature: mark !== undefined } : undefined;
}
