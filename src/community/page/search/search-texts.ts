import { ImageIcon, Link, type LucideIcon, TextIcon, Video } from 'lucide-react';
import type { AppIntl } from '#src/i18n/app-intl.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import type { MediaFilter } from '#src/community/sync/store/message-search.ts';
import { midnightOf } from './grammar/search-date.ts';
import type { LocalDate, SearchFilters } from '#src/community/view/channel/search-types.ts';

export const MEDIA_LABELS = messageDescriptorMap({
  all: { id: 'search.media.all', defaultMessage: 'All' },
  images: { id: 'search.media.images', defaultMessage: 'Images' },
  videos: { id: 'search.media.videos', defaultMessage: 'Videos' },
  links: { id: 'search.media.links', defaultMessage: 'Links' },
  none: { id: 'search.media.text', defaultMessage: 'Text' },
}) satisfies Record<MediaFilter, unknown>;

export const MEDIA_ICONS: Readonly<Partial<Record<MediaFilter, LucideIcon>>> = {
  images: ImageIcon,
  videos: Video,
  links: Link,
  none: TextIcon,
};

const DATES = messageDescriptorMap({
  on: { id: 'search.dateOn', defaultMessage: 'On {date}' },
  range: { id: 'search.dateRange', defaultMessage: '{from} – {to}' },
  since: { id: 'search.dateSince', defaultMessage: 'From {date}' },
  until: { id: 'search.dateUntil', defaultMessage: 'Until {date}' },
});

export const formatSearchDate = ({ locale }: Pick<AppIntl, 'locale'>, date: LocalDate): string =>
  midnightOf(date).toLocaleDateString(locale, { year: 'numeric', month: 'short', day: 'numeric' });

/** A short description of the selected days. */
export function searchDateText(
  intl: Pick<AppIntl, 'formatMessage' | 'locale'>,
  { dateFrom, dateTo }: Pick<SearchFilters, 'dateFrom' | 'dateTo'>,
): string {
  if (!dateFrom) return dateTo && intl.formatMessage(DATES.until, { date: formatSearchDate(intl, dateTo) });
  const from = formatSearchDate(intl, dateFrom);
  if (!dateTo) return intl.formatMessage(DATES.since, { date: from });
  if (dateFrom === dateTo) return intl.formatMessage(DATES.on, { date: from });
  return intl.formatMessage(DATES.range, { from, to: formatSearchDate(intl, dateTo) });
}
