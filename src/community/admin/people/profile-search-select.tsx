import { Check } from 'lucide-react';
import { useRef, useState } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { safeNpubEncode, toHexPubkey } from '#src/core/nostr/nip19.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { useProfileDisplayName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Popover, PopoverAnchor, PopoverContent } from '#src/shell/ui/overlays/popover.tsx';
import { SearchField } from '#src/shell/ui/inputs/search-field.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { useProfileSearch } from '#src/chat/composer/complete/use-profile-search.ts';
import { SovraPill } from '#src/personal/sovra/sovra-pill.tsx';
import { BotPill } from '#src/chat/timeline/message/row/bot-pill.tsx';

const MESSAGES = messageDescriptorMap({
  placeholder: { id: 'profileSearchSelect.placeholder', defaultMessage: 'Search a name or paste a profile ID…' },
  searchPeople: { id: 'profileSearchSelect.searchPeople', defaultMessage: 'Search people' },
  searching: { id: 'profileSearchSelect.searching', defaultMessage: 'Searching…' },
  noResults: {
    id: 'profileSearchSelect.noResults',
    defaultMessage: 'No one found. Try a different name, or paste a profile ID.',
  },
  following: { id: 'profileSearchSelect.following', defaultMessage: 'Following' },
});

export interface ProfileSearchSelectProps {
  /** `name`: from the user's profile. */
  readonly onSelect: (pubkey: Pubkey, name: string | undefined) => void;
  /** The user for whom an action is in progress. */
  readonly busyPubkey?: Pubkey | undefined;
}

/** Finds users by name or pasted public key. */
export function ProfileSearchSelect({ busyPubkey, onSelect }: ProfileSearchSelectProps) {
  const { formatMessage } = useAppIntl();
  const [query, setQuery] = useState('');
  const field = useRef<HTMLInputElement>(null);
  const { data, followedPubkeys, isFetching } = useProfileSearch(query);
  const text = query.trim();
  const pasted = toHexPubkey(text);
  const found = pasted ? [pasted] : (data ?? []).map(({ pubkey }) => pubkey as Pubkey);
  const select = (pubkey: Pubkey, name: string | undefined) => {
    setQuery('');
    onSelect(pubkey, name);
  };
  return (
    // Not modal, because the user types beside it.
    <Popover modal={false} open={text !== ''} onOpenChange={(open) => !open && setQuery('')}>
      <PopoverAnchor asChild>
        <div>
          <SearchField
            ref={field}
            value={query}
            onChange={setQuery}
            placeholder={formatMessage(MESSAGES.placeholder)}
            autoComplete="off"
            autoCapitalize="none"
            autoCorrect="off"
            spellCheck={false}
            busy={text !== '' && isFetching}
          />
        </div>
      </PopoverAnchor>
      <PopoverContent
        align="start"
        sideOffset={6}
        aria-label={formatMessage(MESSAGES.searchPeople)}
        className="max-h-60 w-(--radix-popover-trigger-width) overflow-y-auto p-1"
        onOpenAutoFocus={(event) => event.preventDefault()}
        onCloseAutoFocus={(event) => {
          // The selected row is gone. Focus returns to the search field, for the next search.
          event.preventDefault();
          field.current?.focus();
        }}
        onInteractOutside={(event) => event.preventDefault()}
      >
        {found.length === 0 && (
          <p className="px-3 py-4 text-center text-muted-foreground">
            {formatMessage(isFetching ? MESSAGES.searching : MESSAGES.noResults)}
          </p>
        )}
        {found.map((pubkey) => (
          <ProfileSearchResult
            key={pubkey}
            pubkey={pubkey}
            isFollowed={followedPubkeys.has(pubkey)}
            isBusy={pubkey === busyPubkey}
            onSelect={(name) => select(pubkey, name)}
          />
        ))}
      </PopoverContent>
    </Popover>
  );
}

interface ProfileSearchResultProps {
  readonly pubkey: Pubkey;
  readonly isFollowed: boolean;
  readonly isBusy: boolean;
  readonly onSelect: (name: string | undefined) => void;
}

function ProfileSearchResult({ isBusy, isFollowed, onSelect, pubkey }: ProfileSearchResultProps) {
  const { formatMessage } = useAppIntl();
  const { data } = useAuthor(pubkey);
  const metadata = data?.metadata;
  const name = useProfileDisplayName(metadata, pubkey);
  return (
    <button
      type="button"
      disabled={isBusy}
      onClick={() => onSelect(metadata?.name || metadata?.display_name)}
      className="menu-row w-full gap-2.5 text-start"
    >
      <span className="relative flex-none">
        <PersonAvatar pubkey={pubkey} className="size-8" />
        {isFollowed && (
          <span
            role="img"
            aria-label={formatMessage(MESSAGES.following)}
            className="absolute -end-1 -bottom-1 grid size-4 place-items-center rounded-full bg-primary text-primary-foreground"
          >
            <Check className="size-3!" />
          </span>
        )}
      </span>
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-1.5 truncate">
          <UserName pubkey={pubkey} name={name} tags={data?.event?.tags} />
          <BotPill metadata={metadata} />
          <SovraPill metadata={metadata} interactive={false} />
        </span>
        <span className="block truncate font-mono text-xs text-muted-foreground">
          {metadata?.nip05 || safeNpubEncode(pubkey)}
        </span>
      </span>
      {isBusy && <Spinner className="size-4" />}
    </button>
  );
}
