import { Search, X } from 'lucide-react';
import { useContext, useEffect, useRef, type ReactNode } from 'react';
import { useAndroidBack } from '#src/shell/gestures/back-stack.ts';
import { PaneCoveredContext } from '#src/shell/gestures/pane-covered.ts';
import { useIsDesktop } from '#src/shell/gestures/use-media-query.ts';
import { IconButton } from '#src/shell/ui/icon-button.tsx';

export interface SearchBarProps {
  readonly query: string;
  readonly onChange: (query: string) => void;
  /** Its name for readers. */
  readonly label: string;
  readonly placeholder: string;
  readonly closeLabel: string;
  readonly onClose: () => void;
  /** It stands in the list that a page covers on phones. */
  readonly inList?: boolean;
}

/** Lies over a header while somebody searches below it. */
export function SearchBar({
  closeLabel,
  inList = false,
  label,
  onChange,
  onClose,
  ...field
}: SearchBarProps): ReactNode {
  const input = useRef<HTMLInputElement>(null);
  const isDesktop = useIsDesktop();
  const isCovered = useContext(PaneCoveredContext);
  useEffect(() => input.current?.focus({ preventScroll: true }), []);
  useAndroidBack(
    () => {
      onClose();
      return true;
    },
    isDesktop || inList || !isCovered,
    'overlay',
  );
  return (
    <search className="absolute inset-0 z-1 flex animate-enter items-center gap-2 bg-inherit ps-4 pe-2">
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
          if (event.key !== 'Escape') return;
          event.stopPropagation();
          onClose();
        }}
        className="h-full min-w-0 flex-1 bg-transparent text-base outline-none placeholder:text-muted-foreground"
      />
      <IconButton label={closeLabel} onClick={onClose} className="touch:size-11">
        <X />
      </IconButton>
    </search>
  );
}
