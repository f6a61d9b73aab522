import { either, list, number, object, oneOf, optional, text, valueOf, type Shape } from '#src/core/shapes.ts';
import { isoToUnixSeconds, statFields } from './embed-fields.ts';
import { fetchJson } from './fetch-json.ts';
import type { FindEmbed, RichEmbedImage } from './rich-embed.ts';
import { SERVICES } from './services.ts';

const SENSITIVE_LABELS = new Set(['porn', 'sexual', 'nudity', 'graphic-media', 'gore']);

const labels = optional(list(object({ val: text })));
const any: Shape<unknown> = (input) => input;
const thread = object({
  thread: object({
    post: object({
      author: object({ handle: text, displayName: optional(text), avatar: optional(text), labels }),
      record: object({ text: optional(text) }),
      embed: any,
      repostCount: optional(number),
      likeCount: optional(number),
      quoteCount: optional(number),
      indexedAt: optional(text),
      labels,
    }),
  }),
});

const size = optional(object({ width: number, height: number }));
const picturesView = object({
  $type: oneOf('app.bsky.embed.images#view'),
  images: list(object({ thumb: text, fullsize: optional(text), aspectRatio: size })),
});
const filmView = object({
  $type: oneOf('app.bsky.embed.video#view'),
  thumbnail: optional(text),
  aspectRatio: size,
});
const pageView = object({
  $type: oneOf('app.bsky.embed.external#view'),
  external: object({ thumb: optional(text) }),
});
const mediaView = either(either(picturesView, filmView), pageView);
const quoteView = object({ $type: oneOf('app.bsky.embed.recordWithMedia#view'), media: mediaView });

function parseBlueskyPostUrl({ hostname, pathname }: URL) {
  if (hostname.replace(/^www\./, '') !== SERVICES.bluesky.site) return undefined;
  const [, actor, rkey] = /^\/profile\/([\w.:%-]+)\/post\/([\w.~:-]+)\/?$/.exec(pathname) ?? [];
  try {
    return actor && rkey ? { actor: decodeURIComponent(actor), rkey } : undefined;
  } catch {
    return undefined; // invalid URL encoding
  }
}

export const findBlueskyPost: FindEmbed = (url) => {
  const link = parseBlueskyPostUrl(url);
  return link && ((signal) => fetchPost(`at://${link.actor}/app.bsky.feed.post/${link.rkey}`, signal));
};

async function fetchPost(uri: string, signal: AbortSignal) {
  const query = new URLSearchParams({ uri, depth: '0', parentHeight: '0' });
  const answer = await fetchJson(`${SERVICES.bluesky.api}/xrpc/app.bsky.feed.getPostThread?${query}`, thread, signal);
  if (!answer) return null;
  const { author, record, embed, ...post } = answer.thread.post;
  const isSensitive = [...(post.labels ?? []), ...(author.labels ?? [])].some(({ val }) => SENSITIVE_LABELS.has(val));
  const handle = `@${author.handle}`;
  return {
    author: { name: author.displayName ? `${author.displayName} (${handle})` : handle, icon: author.avatar },
    description: record.text?.trim() || undefined,
    fields: statFields({ reposts: post.repostCount, likes: post.likeCount, quotes: post.quoteCount }),
    images: isSensitive ? [] : imagesOf(embed),
    footer: { text: 'Bluesky', timestamp: isoToUnixSeconds(post.indexedAt) },
  };
}

function imagesOf(embed: unknown): RichEmbedImage[] {
  const view = valueOf(quoteView, embed)?.media ?? valueOf(mediaView, embed);
  if (!view) return [];
  if ('images' in view) {
    return view.images.map(({ thumb, fullsize, aspectRatio }) => ({ thumb, full: fullsize, ...aspectRatio }));
  }
  if ('external' in view) return view.external.thumb ? [{ thumb: view.external.thumb }] : [];
  return view.thumbnail ? [{ thumb: view.thumbnail, ...view.aspectRatio }] : [];
}
