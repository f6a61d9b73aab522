import { flag, number, object, optional, text } from '#src/core/shapes.ts';
import { displayHost } from '#src/core/urls/sanitize-url.ts';
import { translate } from '#src/i18n/translate.ts';
import { statFields } from './embed-fields.ts';
import { fetchJson } from './fetch-json.ts';
import { htmlToPlainText } from './html-text.ts';
import type { FindEmbed } from './rich-embed.ts';
import { SERVICES } from './services.ts';

const COMMENT = { id: 'richEmbed.hnComment', defaultMessage: 'Comment' };

const item = object({
  type: text,
  by: optional(text),
  title: optional(text),
  text: optional(text),
  url: optional(text),
  score: optional(number),
  descendants: optional(number),
  time: optional(number),
  deleted: optional(flag),
  dead: optional(flag),
});

function parseHackerNewsItemUrl({ hostname, pathname, searchParams }: URL): string | undefined {
  const id = searchParams.get('id') ?? '';
  return hostname === SERVICES.hackerNews.site && pathname === '/item' && /^\d+$/.test(id) ? id : undefined;
}

export const findHackerNewsItem: FindEmbed = (url) => {
  const id = parseHackerNewsItemUrl(url);
  return id ? (signal) => fetchItem(id, signal) : undefined;
};

async function fetchItem(id: string, signal: AbortSignal) {
  const answer = await fetchJson(`${SERVICES.hackerNews.api}/v0/item/${id}.json`, item, signal);
  if (!answer || answer.deleted || answer.dead) return null;
  const { type, by, title, url, time } = answer;
  return {
    provider: 'Hacker News',
    author: by ? { name: by } : undefined,
    title: title ?? (type === 'comment' ? translate(COMMENT) : undefined),
    description: htmlToPlainText(answer.text) ?? (url ? displayHost(url) : undefined),
    fields: statFields({ points: answer.score, comments: answer.descendants }),
    images: [],
    footer: time ? { text: 'Hacker News', timestamp: time } : undefined,
  };
}
