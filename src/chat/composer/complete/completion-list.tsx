import {
  Fragment,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
  type CSSProperties,
  type ReactNode,
  type RefObject,
} from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { pressHandlers } from './press-handlers.ts';
import type { TypedQueryState } from './use-typed-query.ts';

const COUNT = {
  id: 'completionList.count',
  defaultMessage: '{count, plural, one {# suggestion} other {# suggestions}}',
};

/** More than are visible at a time. */
const ROWS_AHEAD = 40;

export interface Completion {
  readonly key: string;
  /** Shown above the row if a new group of suggestions begins. */
  readonly heading?: ReactNode;
  readonly row: ReactNode;
  readonly choose: () => void;
}

/** The word being completed, and the position of the list. */
export interface CompletionState extends Pick<TypedQueryState, 'close' | 'renderPortal'> {
  readonly open: { readonly query: string; readonly place: CSSProperties } | undefined;
}

export interface CompletionListProps {
  readonly textareaRef: RefObject<HTMLElement | null>;
  readonly state: CompletionState;
  readonly label: string;
  readonly completions: readonly Completion[];
  /** An attribute for the rows, such as `data-emoji-item`. */
  readonly marker: `data-${string}-item`;
  /** Shown below the rows, even if there are none, for instance while more are loading. */
  readonly note?: ReactNode;
  /** The Tab key moves the focus on instead of choosing a suggestion. */
  readonly ignoresTab?: boolean;
  readonly className?: string;
}

/**
 * Suggestions above a text area, which keeps the focus. While the list is open, it handles the keys for moving and
 * choosing; screen readers follow it through attributes of the text area.
 */
export function CompletionList({
  textareaRef,
  state,
  label,
  completions,
  marker,
  note,
  ignoresTab = false,
  className,
}: CompletionListProps) {
  const { formatMessage } = useAppIntl();
  const { open, close, renderPortal } = state;
  const id = useId();
  const listRef = useRef<HTMLDivElement>(null);
  const [moved, setMoved] = useState<{ readonly query: string; readonly index: number }>();
  const isShown = open !== undefined && completions.length > 0;
  const isOpen = isShown || (open !== undefined && Boolean(note));
  // Each further character highlights the best match again.
  const highlighted = open && moved?.query === open.query ? Math.min(moved.index, completions.length - 1) : 0;
  // There can be thousands, which would all render again at each key.
  const [seen, setSeen] = useState<{ readonly query: string; readonly count: number }>();
  const wanted = (open && seen?.query === open.query ? seen.count : 0) + ROWS_AHEAD;
  const rendered = completions.slice(0, Math.max(wanted, highlighted + ROWS_AHEAD));

  const press = useEffectEvent((event: KeyboardEvent) => {
    // In some browsers, key code 229 is the only sign of the key that ends composing.
    if (event.isComposing || event.keyCode === 229) return;
    if (event.ctrlKey || event.metaKey || event.altKey || event.shiftKey) return;
    const move = (step: number) =>
      setMoved({ query: open?.query ?? '', index: (highlighted + step + rendered.length) % rendered.length });
    if (event.key === 'Escape') close();
    else if (!isShown || (event.key === 'Tab' && ignoresTab)) return;
    else if (event.key === 'ArrowDown') move(1);
    else if (event.key === 'ArrowUp') move(-1);
    else if (event.key === 'Enter' || event.key === 'Tab') completions[highlighted]?.choose();
    else return;
    event.preventDefault();
    event.stopImmediatePropagation();
  });
  // A layout effect, because the listener must exist as soon as the list is visible: otherwise Enter would send the
  // message.
  useLayoutEffect(() => {
    if (!isOpen) return undefined;
    // Listens on the window, to run before a surrounding dialog that captures Escape.
    const listen = (event: KeyboardEvent) => event.target === textareaRef.current && press(event);
    window.addEventListener('keydown', listen, { capture: true });
    return () => window.removeEventListener('keydown', listen, { capture: true });
  }, [textareaRef, isOpen]);

  useLayoutEffect(() => {
    if (isShown) listRef.current?.querySelectorAll('[role=option]')[highlighted]?.scrollIntoView({ block: 'nearest' });
  }, [isShown, highlighted]);
  useEffect(() => {
    const field = textareaRef.current;
    if (!field || !isShown) return undefined;
    const attributes = {
      'aria-autocomplete': 'list',
      'aria-controls': id,
      'aria-activedescendant': `${id}-${highlighted}`,
    };
    for (const [name, value] of Object.entries(attributes)) field.setAttribute(name, value);
    return () => {
      for (const name of Object.keys(attributes)) field.removeAttribute(name);
    };
  }, [textareaRef, isShown, id, highlighted]);

  return (
    <>
      <span role="status" className="sr-only">
        {isShown && formatMessage(COUNT, { count: completions.length })}
      </span>
      {open &&
        isOpen &&
        renderPortal(
          <div data-autocomplete-dropdown="" className="lift pointer-events-auto fixed z-300" style={open.place}>
            <div
              ref={listRef}
              id={id}
              role="listbox"
              aria-label={label}
              className={cn('menu cut frame w-70 overscroll-contain', className)}
              onScroll={({ currentTarget: { clientHeight, scrollHeight, scrollTop } }) => {
                const isNearEnd = scrollHeight - scrollTop < 2 * clientHeight;
                if (isNearEnd && rendered.length < completions.length)
                  setSeen({ query: open.query, count: rendered.length });
              }}
            >
              {rendered.map(({ key, heading, row, choose }, index) => (
                <Fragment key={key}>
                  {heading && (
                    <div
                      role="presentation"
                      className="flex items-center gap-1.5 px-2 pt-2 pb-1 text-xs text-muted-foreground"
                    >
                      {heading}
                    </div>
                  )}
                  <div
                    id={`${id}-${index}`}
                    role="option"
                    aria-selected={index === highlighted}
                    aria-setsize={completions.length}
                    aria-posinset={index + 1}
                    {...{ [marker]: '' }}
                    data-highlighted={index === highlighted ? '' : undefined}
                    className="menu-row cut"
                    {...pressHandlers(choose)}
                  >
                    {row}
                  </div>
                </Fragment>
              ))}
              {note}
            </div>
          </div>,
        )}
    </>
  );
}
