import { X } from 'lucide-react';
import type { ReactNode } from 'react';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { useChannelNames } from '#src/community/view/channel/use-channel-names.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { activeFilterCount, toggled } from './grammar/search-filters.ts';
import type { SearchFilters } from '#src/community/view/channel/search-types.ts';
import { MEDIA_LABELS, searchDateText } from './search-texts.ts';

const MESSAGES = messageDescriptorMap({
  remove: { id: 'search.removeChip', defaultMessage: 'Remove {label}' },
  unknown: { id: 'search.chipUnknown', defaultMessage: 'unknown' },
  channel: { id: 'search.chipChannel', defaultMessage: 'channel' },
  textOnly: { id: 'search.chipTextOnly', defaultMessage: 'Text only' },
  has: {
    id: 'search.chipHas',
    defaultMessage: '{media, select, images {Has images} videos {Has videos} links {Has links} other {Has media}}',
  },
  date: { id: 'search.chipDate', defaultMessage: 'date' },
});

export interface SearchChipsProps {
  readonly filters: SearchFilters;
  readonly onChange: (filters: SearchFilters) => void;
}

/** The active filters. Clicking one removes it. */
export function SearchChips({ filters, onChange }: SearchChipsProps) {
  const intl = useAppIntl();
  const { formatMessage } = intl;
  const { channels } = useCommunityPage();
  const nameOf = useChannelNames();
  const { authors, channelIds, dateFrom, dateTo, media } = filters;
  if (activeFilterCount(filters) === 0) return null;
  const change = (filter: Partial<SearchFilters>) => () => onChange({ ...filters, ...filter });
  return (
    <div className="flex flex-wrap gap-1.5 px-4 pb-2">
      {authors.map((author) => (
        <PersonChip key={author} pubkey={author} onRemove={change({ authors: toggled(authors, author) })} />
      ))}
      {channelIds.map((id) => {
        const channel = channels.find(({ idHex }) => idHex === id);
        const name = channel && nameOf(channel);
        return (
          <Chip
            key={id}
            label={name ?? formatMessage(MESSAGES.channel)}
            onRemove={change({ channelIds: toggled(channelIds, id) })}
          >
            #{name ?? formatMessage(MESSAGES.unknown)}
          </Chip>
        );
      })}
      {media !== 'all' && (
        <Chip label={formatMessage(MEDIA_LABELS[media])} onRemove={change({ media: 'all' })}>
          {media === 'none' ? formatMessage(MESSAGES.textOnly) : formatMessage(MESSAGES.has, { media })}
        </Chip>
      )}
      {(dateFrom || dateTo) && (
        <Chip label={formatMessage(MESSAGES.date)} onRemove={change({ dateFrom: '', dateTo: '' })}>
          {searchDateText(intl, filters)}
        </Chip>
      )}
    </div>
  );
}

interface PersonChipProps {
  readonly pubkey: string;
  readonly onRemove: () => void;
}

export function PersonChip({ onRemove, pubkey }: PersonChipProps) {
  const { data } = useAuthor(pubkey);
  return (
    <Chip label={useDisplayName(pubkey, data?.metadata)} onRemove={onRemove}>
      <PersonAvatar pubkey={pubkey} className="me-1 size-4" />
      <UserName pubkey={pubkey} />
    </Chip>
  );
}

interface ChipProps extends Pick<PersonChipProps, 'onRemove'> {
  /** Name of the filter, for the button's label. */
  readonly label: string;
  readonly children: ReactNode;
}

function Chip({ children, label, onRemove }: ChipProps) {
  const { formatMessage } = useAppIntl();
  return (
    <span className="inline-flex h-7 max-w-60 items-center rounded-sm bg-wash ps-2 text-sm touch:h-11">
      <span className="flex min-w-0 items-center truncate">{children}</span>
      <button
        type="button"
        aria-label={formatMessage(MESSAGES.remove, { label })}
        onClick={onRemove}
        className="grid size-7 flex-none place-items-center text-muted-foreground hover:text-foreground touch:size-11"
      >
        <X aria-hidden className="size-3.5" />
      </button>
    </span>
  );
}
