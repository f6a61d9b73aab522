import { ArrowLeft, Search } from 'lucide-react';
import { useRef } from 'react';
import { flushSync } from 'react-dom';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { SearchField } from '#src/shell/ui/inputs/search-field.tsx';

const MESSAGES = messageDescriptorMap({
  searchLabel: { id: 'settingsPage.searchLabel', defaultMessage: 'Search settings' },
  searchPlaceholder: { id: 'settingsPage.searchPlaceholder', defaultMessage: 'Search settings…' },
});

const TITLE_CLASS = 'truncate text-base font-semibold';

export interface SettingsHeaderProps {
  /** The title of the open pane, if it fills the whole screen. */
  readonly pane: string | undefined;
  readonly onBack: () => void;
  readonly canSearch: boolean;
  /** Undefined when the search is closed. */
  readonly query: string | undefined;
  readonly onQueryChange: (query: string | undefined) => void;
  /** Called when the user is about to open the search. */
  readonly onNearSearch: () => void;
  /** Whether there is only room for the search field while searching. */
  readonly isNarrow: boolean;
}

export function SettingsHeader({
  pane,
  onBack,
  canSearch,
  query,
  onQueryChange,
  onNearSearch,
  isNarrow,
}: SettingsHeaderProps) {
  const { formatMessage } = useAppIntl();
  const searchButton = useRef<HTMLButtonElement>(null);
  const closeSearch = () => {
    flushSync(() => onQueryChange(undefined));
    searchButton.current?.focus();
  };
  return (
    <header className="flex h-[calc(3rem+env(safe-area-inset-top))] flex-none items-center gap-1 border-b border-chrome-divider px-2 pt-[env(safe-area-inset-top)] touch:h-[calc(3.25rem+env(safe-area-inset-top))]">
      <IconButton label={formatMessage(COMMON_MESSAGES.back)} onClick={onBack}>
        <ArrowLeft />
      </IconButton>
      <h1 className={pane || (isNarrow && query !== undefined) ? 'sr-only' : TITLE_CLASS}>
        {formatMessage(COMMON_MESSAGES.settings)}
      </h1>
      {pane && <h2 className={TITLE_CLASS}>{pane}</h2>}
      {canSearch && (
        <div className="flex min-w-0 flex-1 items-center justify-end gap-1">
          {query === undefined ? (
            <IconButton
              ref={searchButton}
              label={formatMessage(MESSAGES.searchLabel)}
              onPointerEnter={onNearSearch}
              onFocus={onNearSearch}
              onClick={() => onQueryChange('')}
            >
              <Search />
            </IconButton>
          ) : (
            <>
              <SearchField
                // The user has just opened the search.
                // oxlint-disable-next-line jsx-a11y/no-autofocus
                autoFocus
                value={query}
                onChange={onQueryChange}
                placeholder={formatMessage(MESSAGES.searchPlaceholder)}
                className="max-w-96 touch:h-10 touch:min-h-10"
                onKeyDown={(event) => {
                  if (event.key !== 'Escape' || query) return;
                  event.preventDefault();
                  event.stopPropagation();
                  closeSearch();
                }}
              />
              <Button variant="ghost" className="px-2.5 font-medium" onClick={closeSearch}>
                {formatMessage(COMMON_MESSAGES.close)}
              </Button>
            </>
          )}
        </div>
      )}
    </header>
  );
}
