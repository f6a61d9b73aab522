import { useEffect, useEffectEvent, useState, type CSSProperties, type ReactNode, type RefObject } from 'react';
import { createPortal } from 'react-dom';
import { nowMs } from '#src/core/clock.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { CompletionList, type Completion } from '#src/chat/composer/complete/completion-list.tsx';
import { useRestrictedMentionCandidates } from '#src/chat/composer/complete/use-profile-search.ts';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useChannelNames } from '#src/community/view/channel/use-channel-names.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { parseSearchDate } from './grammar/search-date.ts';
import { isSearchActive } from './grammar/search-filters.ts';
import {
  type DateToken,
  dateTokenFilters,
  isDateToken,
  type QueryWord,
  removeQueryToken,
  SEARCH_MEDIA_VALUES,
  SEARCH_TOKENS,
  type SearchToken,
  tokenAtCaret,
} from './grammar/search-tokens.ts';
import type { SearchFilters } from '#src/community/view/channel/search-types.ts';
import { formatSearchDate } from './search-texts.ts';

const TITLES = messageDescriptorMap({
  from: { id: 'search.token.from', defaultMessage: 'From user' },
  in: { id: 'search.token.in', defaultMessage: 'In channel' },
  has: { id: 'search.token.has', defaultMessage: 'Message contains' },
  before: { id: 'search.token.before', defaultMessage: 'Before date' },
  after: { id: 'search.token.after', defaultMessage: 'After date' },
  during: { id: 'search.token.during', defaultMessage: 'On date' },
}) satisfies Record<SearchToken, unknown>;
const HINTS = messageDescriptorMap({
  user: { id: 'tavrineSearch.tokenHint.user', defaultMessage: 'user' },
  channel: { id: 'tavrineSearch.tokenHint.channel', defaultMessage: 'channel' },
  has: { id: 'tavrineSearch.tokenHint.has', defaultMessage: 'link, image or video' },
  date: { id: 'tavrineSearch.tokenHint.date', defaultMessage: 'date' },
});
const TOKEN_HINTS = {
  from: HINTS.user,
  in: HINTS.channel,
  has: HINTS.has,
  before: HINTS.date,
  after: HINTS.date,
  during: HINTS.date,
} as const satisfies Record<SearchToken, unknown>;
const OPTIONS = { id: 'search.options', defaultMessage: 'Search options' };
const DATE_HINT = { id: 'search.dateHint', defaultMessage: 'YYYY-MM-DD, today or yesterday' };

const NOBODY: readonly string[] = [];
const MAX_CHANNELS = 10;
const MAX_WIDTH_PX = 320;
const EDGE_PX = 8;
const GAP_PX = 6;

export interface SearchTokenSuggestionsProps {
  readonly inputRef: RefObject<HTMLInputElement | null>;
  readonly filters: SearchFilters;
  readonly onChange: (filters: SearchFilters) => void;
}

/** Suggests search operators, then their values. */
export function SearchTokenSuggestions({ filters, inputRef, onChange }: SearchTokenSuggestionsProps) {
  const { formatMessage } = useAppIntl();
  const { query } = filters;
  const { caret, close, place } = useCaret(inputRef, query);
  const word = tokenAtCaret(query, Math.min(caret, query.length));
  const { end, key, start, value } = word;

  const write = (text: string, position: number, filter: Partial<SearchFilters> = {}) => {
    onChange({ ...filters, ...filter, query: text });
    requestAnimationFrame(() => {
      const field = inputRef.current;
      // The user may have continued typing.
      if (field?.value === text) field.setSelectionRange(position, position);
    });
  };
  /** The operator becomes a filter and is removed from the text. */
  const take = (filter: Partial<SearchFilters>) => {
    const rest = removeQueryToken(query, start, end);
    const isLast = end === query.length;
    const text = isLast && rest ? `${rest} ` : rest;
    write(text, isLast ? text.length : Math.min(start, text.length), filter);
  };
  const values = useTokenValues(word, filters, take);
  const names = SEARCH_TOKENS.filter((token) => token.startsWith(value.toLowerCase())).map((token) => ({
    key: token,
    row: (
      <span className="min-w-0 truncate">
        <strong>{token}:</strong> <span className="text-muted-foreground">{formatMessage(TOKEN_HINTS[token])}</span>
      </span>
    ),
    choose: () => write(`${query.slice(0, start)}${token}:${query.slice(end)}`, start + token.length + 1),
  }));
  // Shows all operators only while the query is empty. Later, the list would cover the results.
  const completions = key ? values : value || !(query.trim() || isSearchActive(filters)) ? names : [];
  const title = formatMessage(key ? TITLES[key] : OPTIONS);
  return (
    <CompletionList
      textareaRef={inputRef}
      state={{ open: place && { query, place }, close, renderPortal: drawOverPage }}
      label={title}
      marker="data-search-item"
      completions={completions.map((completion, index) =>
        index === 0 ? { ...completion, heading: title } : completion,
      )}
      note={
        key &&
        isDateToken(key) && <p className="px-2 py-1.5 text-xs text-muted-foreground">{formatMessage(DATE_HINT)}</p>
      }
      ignoresTab={!key && !value}
      className="max-h-60 w-full!"
    />
  );
}

const drawOverPage = (list: ReactNode) => createPortal(list, document.body);

/** The possible values of the operator at the caret. */
function useTokenValues(
  { key, value: typed }: QueryWord,
  { authors, channelIds }: SearchFilters,
  take: (filter: Partial<SearchFilters>) => void,
): readonly Completion[] {
  const intl = useAppIntl();
  const { channels, members } = useCommunityPage();
  const nameOf = useChannelNames();
  const value = typed.toLowerCase();
  const people = useRestrictedMentionCandidates(key === 'from' ? members : NOBODY, value);
  if (!key) return [];
  if (key === 'from') {
    return people
      .map(({ pubkey }) => pubkey as Pubkey)
      .filter((pubkey) => !authors.includes(pubkey))
      .map((pubkey) => ({
        key: pubkey,
        row: <PersonRow pubkey={pubkey} />,
        choose: () => take({ authors: [...authors, pubkey] }),
      }));
  }
  if (key === 'in') {
    return channels
      .map((channel) => ({ ...channel, shown: nameOf(channel) }))
      .filter(
        ({ idHex, name, shown }) =>
          !channelIds.includes(idHex) && [shown, name].some((text) => text.toLowerCase().includes(value)),
      )
      .slice(0, MAX_CHANNELS)
      .map(({ idHex, isPrivate, shown, view }) => ({
        key: idHex,
        row: (
          <>
            <ChannelGlyph isPrivate={isPrivate} view={view} className="size-4" />
            <span className="truncate">{shown}</span>
          </>
        ),
        choose: () => take({ channelIds: [...channelIds, idHex] }),
      }));
  }
  if (key === 'has') {
    return Object.entries(SEARCH_MEDIA_VALUES)
      .filter(([name]) => name.startsWith(value))
      .map(([name, media]) => ({ key: name, row: name, choose: () => take({ media }) }));
  }
  return datesFor(value).map(({ date, name }) => ({
    key: date,
    row: [formatSearchDate(intl, date), name].filter(Boolean).join(' · '),
    choose: () => take(dateTokenFilters(key satisfies DateToken, date)),
  }));
}

function datesFor(value: string) {
  const written = parseSearchDate(value, nowMs());
  if (written) return [{ date: written, name: '' }];
  return ['today', 'yesterday'].flatMap((name) => {
    const date = name.startsWith(value) ? parseSearchDate(name, nowMs()) : undefined;
    return date ? [{ date, name }] : [];
  });
}

const PersonRow = ({ pubkey }: { readonly pubkey: string }): ReactNode => (
  <>
    <PersonAvatar pubkey={pubkey} className="size-6" />
    <span className="truncate">
      <UserName pubkey={pubkey} />
    </span>
  </>
);

const CARET_KEYS = new Set(['ArrowLeft', 'ArrowRight', 'Home', 'End']);

interface Caret {
  readonly at: number;
  readonly place?: CSSProperties;
}

/** The caret's position, and where the list below the field fits. `place` is `undefined` without focus. */
function useCaret(inputRef: RefObject<HTMLInputElement | null>, query: string) {
  const [{ at, place }, setCaret] = useState<Caret>({ at: 0 });
  const [isDismissed, setIsDismissed] = useState(false);
  const updateCaret = useEffectEvent(() => setCaret(caretOf(inputRef.current)));
  useEffect(() => updateCaret(), [query]);
  useEffect(() => {
    const input = inputRef.current;
    if (!input) return undefined;
    const stop = new AbortController();
    const { signal } = stop;
    for (const event of ['focus', 'blur', 'click']) input.addEventListener(event, () => updateCaret(), { signal });
    input.addEventListener('input', () => setIsDismissed(false), { signal });
    input.addEventListener('keyup', ({ key }) => CARET_KEYS.has(key) && updateCaret(), { signal });
    window.addEventListener('resize', () => updateCaret(), { signal });
    // The surrounding bar is animated when it opens.
    input.parentElement?.addEventListener('animationend', () => updateCaret(), { signal });
    return () => stop.abort();
  }, [inputRef]);
  return { caret: at, place: isDismissed ? undefined : place, close: () => setIsDismissed(true) };
}

function caretOf(input: HTMLInputElement | null): Caret {
  if (!input || document.activeElement !== input) return { at: 0 };
  const { bottom, left } = input.getBoundingClientRect();
  const width = Math.min(MAX_WIDTH_PX, window.innerWidth - 2 * EDGE_PX);
  const rightmost = window.innerWidth - width - EDGE_PX;
  return {
    at: input.selectionStart ?? input.value.length,
    place: { top: bottom + GAP_PX, left: Math.max(EDGE_PX, Math.min(left, rightmost)), width },
  };
}
