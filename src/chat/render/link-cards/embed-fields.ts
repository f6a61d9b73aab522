import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { currentLocale, translate } from '#src/i18n/translate.ts';
import type { EmbedField } from './rich-embed.ts';

export const FIELDS = messageDescriptorMap({
  reposts: { id: 'richEmbed.field.reposts', defaultMessage: 'Reposts' },
  likes: { id: 'richEmbed.field.likes', defaultMessage: 'Likes' },
  quotes: { id: 'richEmbed.field.quotes', defaultMessage: 'Quotes' },
  stars: { id: 'richEmbed.field.stars', defaultMessage: 'Stars' },
  forks: { id: 'richEmbed.field.forks', defaultMessage: 'Forks' },
  language: { id: 'richEmbed.field.language', defaultMessage: 'Language' },
  state: { id: 'richEmbed.field.state', defaultMessage: 'State' },
  comments: { id: 'richEmbed.field.comments', defaultMessage: 'Comments' },
  points: { id: 'richEmbed.field.points', defaultMessage: 'Points' },
});

/** Fields for the known numbers. */
export const statFields = (numbers: Partial<Record<keyof typeof FIELDS, number | undefined>>): EmbedField[] =>
  Object.entries(numbers).flatMap(([name, value]) =>
    value === undefined
      ? []
      : [{ name: translate(FIELDS[name as keyof typeof FIELDS]), value: value.toLocaleString(currentLocale()) }],
  );

/** In Unix seconds. */
export function isoToUnixSeconds(time: string | undefined): number | undefined {
  const ms = Date.parse(time ?? '');
  return Number.isNaN(ms) ? undefined : Math.trunc(ms / 1000);
}
