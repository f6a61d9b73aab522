import { Check, ListFilter } from 'lucide-react';
import { useId, useState } from 'react';
import { nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Checkbox } from '#src/shell/ui/inputs/checkbox.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { Label } from '#src/shell/ui/inputs/label.tsx';
import { menuRowClass } from '#src/shell/ui/menus/menu-look.ts';
import { Popover, PopoverContent, PopoverTrigger } from '#src/shell/ui/overlays/popover.tsx';
import { SegmentedChoice } from '#src/shell/ui/inputs/segmented-choice.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { useRestrictedMentionCandidates } from '#src/chat/composer/complete/use-profile-search.ts';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import type { MediaFilter } from '#src/community/sync/store/message-search.ts';
import { useChannelNames } from '#src/community/view/channel/use-channel-names.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { parseSearchDate } from './grammar/search-date.ts';
import { activeFilterCount, toggled } from './grammar/search-filters.ts';
import { PersonChip, type SearchChipsProps } from './search-chips.tsx';
import { MEDIA_ICONS, MEDIA_LABELS } from './search-texts.ts';

const MESSAGES = messageDescriptorMap({
  filters: { id: 'search.filters', defaultMessage: 'Search filters' },
  media: { id: 'search.mediaLabel', defaultMessage: 'Media' },
  from: { id: 'search.fromLabel', defaultMessage: 'From' },
  filterPeople: { id: 'search.filterPeople', defaultMessage: 'Filter people…' },
  channels: { id: 'search.channels', defaultMessage: 'Channels' },
  allChannels: { id: 'search.allChannels', defaultMessage: 'All' },
  searchingAll: { id: 'search.searchingAllChannels', defaultMessage: 'Searching all channels' },
  selected: { id: 'search.selectedCount', defaultMessage: '{count} selected' },
  date: { id: 'search.date', defaultMessage: 'Date' },
  anyTime: { id: 'search.anyTime', defaultMessage: 'Any time' },
  dateFrom: { id: 'search.dateFrom', defaultMessage: 'From' },
  dateTo: { id: 'search.dateTo', defaultMessage: 'To' },
});

/** Maximum number of people shown. Others are found by typing. */
const MAX_PEOPLE = 100;

/** Offers the search operators as form fields. */
export function SearchFiltersPopover(props: SearchChipsProps) {
  const { formatMessage } = useAppIntl();
  const { filters, onChange } = props;
  const isFiltered = activeFilterCount(filters) > 0;
  const media = (Object.keys(MEDIA_LABELS) as MediaFilter[]).map((value) => {
    const Icon = MEDIA_ICONS[value];
    return {
      value,
      label: (
        <>
          {Icon && <Icon aria-hidden className="size-3.5" />}
          {formatMessage(MEDIA_LABELS[value])}
        </>
      ),
    };
  });
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton label={formatMessage(MESSAGES.filters)} className="touch:size-11">
          <ListFilter className={isFiltered ? 'text-foreground' : undefined} />
          {isFiltered && <span aria-hidden className="absolute end-1.5 top-1.5 size-1.5 rounded-full bg-primary" />}
        </IconButton>
      </PopoverTrigger>
      <PopoverContent
        align="end"
        aria-label={formatMessage(MESSAGES.filters)}
        className="grid max-h-[min(36rem,var(--radix-popover-content-available-height))] w-80 max-w-[calc(100vw-2rem)] gap-4 overflow-y-auto p-3"
      >
        <section className="grid gap-1.5">
          <h3 className="caps">{formatMessage(MESSAGES.media)}</h3>
          <SegmentedChoice
            label={formatMessage(MESSAGES.media)}
            options={media}
            value={filters.media}
            onChange={(value) => onChange({ ...filters, media: value })}
            onClear={() => onChange({ ...filters, media: 'all' })}
          />
        </section>
        <PeoplePicker {...props} />
        <DateRange {...props} />
        <ChannelPicker {...props} />
      </PopoverContent>
    </Popover>
  );
}

function PeoplePicker({ filters, onChange }: SearchChipsProps) {
  const { formatMessage } = useAppIntl();
  const { members } = useCommunityPage();
  const [typed, setTyped] = useState('');
  const people = useRestrictedMentionCandidates(members, typed, MAX_PEOPLE);
  const { authors } = filters;
  const toggle = (author: Pubkey) => onChange({ ...filters, authors: toggled(authors, author) });
  return (
    <section className="grid gap-1.5">
      <h3 className="caps">{formatMessage(MESSAGES.from)}</h3>
      {authors.length > 0 && (
        <div className="flex flex-wrap gap-1.5">
          {authors.map((author) => (
            <PersonChip key={author} pubkey={author} onRemove={() => toggle(author)} />
          ))}
        </div>
      )}
      <Input
        value={typed}
        aria-label={formatMessage(MESSAGES.filterPeople)}
        placeholder={formatMessage(MESSAGES.filterPeople)}
        onChange={(event) => setTyped(event.currentTarget.value)}
      />
      <div className="max-h-40 overflow-y-auto">
        {people.map(({ pubkey }) => {
          const isChosen = authors.includes(pubkey as Pubkey);
          return (
            <button
              key={pubkey}
              type="button"
              aria-pressed={isChosen}
              onClick={() => toggle(pubkey as Pubkey)}
              className={menuRowClass({}, 'w-full')}
            >
              <PersonAvatar pubkey={pubkey} className="size-6" />
              <span className="min-w-0 flex-1 truncate text-start">
                <UserName pubkey={pubkey} />
              </span>
              {isChosen && <Check aria-hidden className="size-4" />}
            </button>
          );
        })}
      </div>
    </section>
  );
}

function DateRange({ filters, onChange }: SearchChipsProps) {
  const { formatMessage } = useAppIntl();
  const today = parseSearchDate('today', nowMs()) ?? '';
  const { dateFrom, dateTo } = filters;
  const ends = [
    { name: 'dateFrom', value: dateFrom, min: undefined, max: dateTo || today },
    { name: 'dateTo', value: dateTo, min: dateFrom || undefined, max: today },
  ] as const;
  return (
    <section className="grid gap-1.5">
      <h3 className="caps flex h-6 items-center justify-between">
        {formatMessage(MESSAGES.date)}
        {(dateFrom || dateTo) && (
          <Button
            variant="ghost"
            size="small"
            className="font-sans tracking-normal"
            onClick={() => onChange({ ...filters, dateFrom: '', dateTo: '' })}
          >
            {formatMessage(MESSAGES.anyTime)}
          </Button>
        )}
      </h3>
      <div className="grid grid-cols-2 gap-2">
        {ends.map(({ name, ...field }) => (
          <Label key={name} className="grid min-w-0 gap-1 text-xs text-muted-foreground">
            {formatMessage(MESSAGES[name])}
            <Input
              type="date"
              className="min-w-0 px-2"
              {...field}
              onChange={({ currentTarget: { value } }) =>
                onChange({ ...filters, [name]: parseSearchDate(value, 0) ?? '' })
              }
              // A partly typed year is out of range, so the value is only corrected on blur.
              onBlur={({ currentTarget: { validity } }) => {
                const nearest = validity.rangeOverflow ? field.max : validity.rangeUnderflow && field.min;
                if (nearest) onChange({ ...filters, [name]: nearest });
              }}
            />
          </Label>
        ))}
      </div>
    </section>
  );
}

function ChannelPicker({ filters, onChange }: SearchChipsProps) {
  const { formatMessage } = useAppIntl();
  const { channels } = useCommunityPage();
  const nameOf = useChannelNames();
  const { channelIds } = filters;
  const id = useId();
  return (
    <section className="grid gap-1.5">
      <h3 className="caps flex h-6 items-center justify-between">
        {formatMessage(MESSAGES.channels)}
        {channelIds.length > 0 && (
          <Button
            variant="ghost"
            size="small"
            className="font-sans tracking-normal"
            onClick={() => onChange({ ...filters, channelIds: [] })}
          >
            {formatMessage(MESSAGES.allChannels)}
          </Button>
        )}
      </h3>
      <div className="max-h-40 overflow-y-auto">
        {channels.map((channel) => {
          const { idHex, isPrivate, view } = channel;
          return (
            <label key={idHex} htmlFor={`${id}-${idHex}`} className={menuRowClass({}, 'w-full')}>
              <Checkbox
                id={`${id}-${idHex}`}
                checked={channelIds.includes(idHex)}
                onCheckedChange={() => onChange({ ...filters, channelIds: toggled(channelIds, idHex) })}
              />
              <ChannelGlyph isPrivate={isPrivate} view={view} className="size-4" />
              <span className="truncate">{nameOf(channel)}</span>
            </label>
          );
        })}
      </div>
      <p className="text-xs text-muted-foreground">
        {channelIds.length === 0
          ? formatMessage(MESSAGES.searchingAll)
          : formatMessage(MESSAGES.selected, { count: channelIds.length })}
      </p>
    </section>
  );
}
