import { Search, X } from 'lucide-react';
import { useContext, useEffect, useRef, type KeyboardEvent, type ReactNode, type RefObject } from 'react';
import { useAndroidBack } from '#src/shell/gestures/back-stack.ts';
import { PaneCoveredContext } from '#src/shell/gestures/pane-covered.ts';
import { useIsDesktop } from '#src/shell/gestures/use-media-query.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';

export interface ChatSearchBarProps {
  readonly query: string;
  readonly onChange: (query: string) => void;
  /** The accessible name of the field. */
  readonly label: string;
  readonly placeholder: string;
  readonly closeLabel: string;
  readonly onClose: () => void;
  readonly onKeyDown?: (event: KeyboardEvent<HTMLInputElement>) => void;
  /** Shown after the field. */
  readonly filters?: ReactNode;
  /** Completions for the text in the field. */
  readonly suggestions?: ReactNode;
  /** The field's element, for the suggestions. */
  readonly inputRef?: RefObject<HTMLInputElement | null>;
  /** The search bar is in the list that the page covers on phones. */
  readonly inList?: boolean;
}

/** Covers a header while the user searches in the content below it. */
export function ChatSearchBar({
  closeLabel,
  inList = false,
  inputRef,
  label,
  onChange,
  onClose,
  onKeyDown,
  ...field
}: ChatSearchBarProps): ReactNode {
  const ownInput = useRef<HTMLInputElement>(null);
  const input = inputRef ?? ownInput;
  const isDesktop = useIsDesktop();
  const isCovered = useContext(PaneCoveredContext);
  useEffect(() => {
    const before = document.activeElement;
    const header = input.current?.closest('header');
    input.current?.focus({ preventScroll: true });
    return () => {
      if (document.activeElement !== document.body) return;
      // On phones the search was opened from a menu, so only the menu's button is left to focus.
      const hasStayed = before?.isConnected && before !== document.body;
      const place = hasStayed ? before : header?.querySelector('[aria-haspopup=menu]');
      if (place instanceof HTMLElement) place.focus({ preventScroll: true });
    };
  }, [input]);
  useAndroidBack(
    () => {
      onClose();
      return true;
    },
    isDesktop || inList || !isCovered,
    'overlay',
  );
  return (
    <search
      className={cn(
        'absolute inset-0 z-1 flex animate-enter items-center gap-2 ps-4 pe-2',
        inList ? 'bg-inherit' : 'bg-background',
      )}
    >
      <Search aria-hidden className="size-4 flex-none text-muted-foreground" />
      <input
        ref={input}
        type="text"
        enterKeyHint="search"
        autoComplete="off"
        value={field.query}
        aria-label={label}
        placeholder={field.placeholder}
        onChange={(event) => onChange(event.currentTarget.value)}
        onKeyDown={(event) => {
          onKeyDown?.(event);
          if (event.key !== 'Escape' || event.nativeEvent.isComposing) return;
          event.preventDefault();
          event.stopPropagation();
          onClose();
        }}
        className="h-full min-w-0 flex-1 bg-transparent text-base outline-none placeholder:text-muted-foreground"
      />
      {field.suggestions}
      {field.filters}
      <IconButton label={closeLabel} onClick={onClose} className="touch:size-11">
        <X />
      </IconButton>
    </search>
  );
}
