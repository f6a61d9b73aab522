import { ChevronRight, SearchX, SquarePen, UserPlus, Users, X } from 'lucide-react';
import { useEffect, useState, type KeyboardEvent } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { toHexPubkey } from '#src/core/nostr/nip19.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useSwipeRailLayout } from '#src/shell/gestures/use-swipe-rail-layout.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { SearchField } from '#src/shell/ui/inputs/search-field.tsx';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useProfileSearch } from '#src/chat/composer/complete/use-profile-search.ts';
import { ChatHeaderBack } from '#src/chat/timeline/panels/header/chat-header-back.tsx';
import { ChatHeaderBar } from '#src/chat/timeline/room/chat-header.tsx';
import { BACK_TO_CONVERSATIONS } from '../conversation/back-label.ts';
import { RecipientChip } from './recipient-chip.tsx';
import { RecipientRow } from './recipient-row.tsx';

const MESSAGES = messageDescriptorMap({
  newMessage: { id: 'dmsPage.newMessage', defaultMessage: 'New message' },
  newGroup: { id: 'dmsPage.newGroup', defaultMessage: 'New group' },
  groupHint: { id: 'dmsPage.newDm.groupHint', defaultMessage: 'Message several people at once' },
  start: { id: 'dmsPage.newDm.start', defaultMessage: 'Start' },
  to: { id: 'dmsPage.newDm.to', defaultMessage: 'To:' },
  placeholder: { id: 'dmsPage.newDm.placeholder', defaultMessage: 'Search a name or paste a profile ID…' },
  searching: { id: 'dmsPage.newDm.searching', defaultMessage: 'Searching…' },
  noResults: {
    id: 'dmsPage.newDm.noResults',
    defaultMessage: 'No one found. Try a different name, or paste a profile ID.',
  },
  addMore: { id: 'dmsPage.newDm.addMore', defaultMessage: 'Add anyone else, or press Start.' },
  searchGroup: { id: 'dmsPage.newDm.searchGroup', defaultMessage: 'Search for the people to include.' },
  hint: {
    id: 'dmsPage.newDm.hint',
    defaultMessage: 'Search for someone by name, or paste their profile ID to start a conversation.',
  },
});

const FIELD_ID = 'dm-recipient';
const focusField = () => document.getElementById(FIELD_ID)?.focus({ preventScroll: true });

export interface NewMessagePanelProps {
  readonly onSelectRecipients: (pubkeys: readonly string[]) => void;
  readonly onCancel: () => void;
}

/**
 * Selects the recipients of a new message. Choosing one person opens the conversation; for a group, several are
 * collected first.
 */
export function NewMessagePanel({ onCancel, onSelectRecipients }: NewMessagePanelProps) {
  const { formatMessage } = useAppIntl();
  const swipes = useSwipeRailLayout();
  const self = useCurrentUser().user?.pubkey;
  const [query, setQuery] = useState('');
  const [isGroup, setGroup] = useState(false);
  const [chosen, setChosen] = useState<readonly Pubkey[]>([]);
  const search = useProfileSearch(query);
  // In an effect, because on phones the pane is hidden until it has rendered.
  useEffect(focusField, []);

  const pasted = toHexPubkey(query);
  const found = (query.trim() && search.data) || [];
  const candidates = [...new Set([...(pasted ? [pasted] : []), ...found.map(({ pubkey }) => pubkey as Pubkey)])].filter(
    (pubkey) => !chosen.includes(pubkey),
  );
  // Stores the person and not the index, because later results may be inserted above.
  const [marked, setMarked] = useState<Pubkey>();
  const markedAt = Math.max(0, marked ? candidates.indexOf(marked) : 0);
  const mark = (at: number) => setMarked(candidates.at(at % candidates.length));

  const others = chosen.filter((pubkey) => pubkey !== self);
  // Remaining text in the field is the name of someone who would be left out.
  const canStart = others.length > 0 && query.trim() === '';
  const start = () => onSelectRecipients(others);
  const select = (pubkey: Pubkey) => {
    if (!isGroup) {
      onSelectRecipients([pubkey]);
      return;
    }
    setChosen([...chosen, pubkey]);
    setQuery('');
    focusField();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return; // Enter then only completes the input method's text.
    const act = keyAction(event.key);
    if (!act) return;
    event.preventDefault();
    event.stopPropagation();
    act();
  };
  const keyAction = (key: string): (() => void) | undefined => {
    const candidate = candidates[markedAt];
    if (key === 'Escape') return onCancel;
    if (key === 'Backspace' && !query && chosen.length > 0) return () => setChosen(chosen.slice(0, -1));
    if (!candidate) return key === 'Enter' && canStart ? start : undefined;
    if (key === 'Enter') return () => select(candidate);
    if (key === 'ArrowDown') return () => mark(markedAt + 1);
    return key === 'ArrowUp' ? () => mark(markedAt - 1) : undefined;
  };
  const hint = query.trim()
    ? search.isFetching
      ? 'searching'
      : 'noResults'
    : isGroup
      ? others.length > 0
        ? 'addMore'
        : 'searchGroup'
      : 'hint';
  const Icon = isGroup ? Users : SquarePen;
  return (
    <section aria-labelledby="dm-new" className="flex min-h-0 flex-1 flex-col">
      <ChatHeaderBar>
        {swipes && <ChatHeaderBack label={formatMessage(BACK_TO_CONVERSATIONS)} onClick={onCancel} />}
        <Icon aria-hidden className="size-5 flex-none text-muted-foreground first:ms-2" />
        <h1 id="dm-new" className="min-w-0 flex-1 truncate text-base font-semibold">
          {formatMessage(isGroup ? MESSAGES.newGroup : MESSAGES.newMessage)}
        </h1>
        {isGroup && (
          <Button variant="primary" size="small" disabled={!canStart} onClick={start}>
            {formatMessage(MESSAGES.start)}
          </Button>
        )}
        {!swipes && (
          <IconButton label={formatMessage(COMMON_MESSAGES.cancel)} onClick={onCancel}>
            <X />
          </IconButton>
        )}
      </ChatHeaderBar>
      <div className="mx-auto flex min-h-0 w-full max-w-152 flex-1 flex-col">
        <div className="grid flex-none grid-cols-1 gap-2 px-4 pt-4 pb-2">
          <div className="flex items-center gap-3">
            <label htmlFor={FIELD_ID} className="flex-none text-muted-foreground">
              {formatMessage(MESSAGES.to)}
            </label>
            <SearchField
              id={FIELD_ID}
              autoComplete="off"
              placeholder={formatMessage(MESSAGES.placeholder)}
              value={query}
              onChange={setQuery}
              onKeyDown={onKeyDown}
              busy={query.trim() !== '' && search.isFetching}
            />
          </div>
          {chosen.length > 0 && (
            <ul className="flex flex-wrap gap-1.5">
              {chosen.map((pubkey) => (
                <RecipientChip
                  key={pubkey}
                  pubkey={pubkey}
                  onRemove={() => setChosen(chosen.filter((other) => other !== pubkey))}
                />
              ))}
            </ul>
          )}
        </div>
        <div className="flex min-h-0 flex-1 flex-col overflow-y-auto px-2 pb-4">
          {!isGroup && (
            <button
              type="button"
              onClick={() => {
                setGroup(true);
                focusField();
              }}
              className="cut-sm flex min-h-13 w-full flex-none items-center gap-3 px-2 py-1.5 text-start hover:bg-wash"
            >
              <span className="grid size-9 flex-none place-items-center rounded-full bg-wash-2 text-muted-foreground">
                <Users aria-hidden />
              </span>
              <span className="grid min-w-0 flex-1">
                <span className="truncate font-medium">{formatMessage(MESSAGES.newGroup)}</span>
                <span className="truncate text-xs text-muted-foreground">{formatMessage(MESSAGES.groupHint)}</span>
              </span>
              <ChevronRight aria-hidden className="size-3.5 stroke-2 text-muted-foreground" />
            </button>
          )}
          {candidates.map((pubkey, at) => (
            <RecipientRow
              key={pubkey}
              pubkey={pubkey}
              isActive={at === markedAt}
              isFollowed={search.followedPubkeys.has(pubkey)}
              onSelect={() => select(pubkey)}
            />
          ))}
          {candidates.length === 0 && (
            <EmptyState icon={hint === 'noResults' ? <SearchX /> : <UserPlus />}>
              {formatMessage(MESSAGES[hint])}
            </EmptyState>
          )}
        </div>
      </div>
    </section>
  );
}
