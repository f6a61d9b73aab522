import { useEffect, useEffectEvent, useState, type RefObject } from 'react';
import { caretCoordinates } from './caret-coordinates.ts';
import { useCaretDropdown, type CaretDropdown, type DropdownPlace } from './use-caret-dropdown.ts';

/**
 * A word that opens a list of suggestions: the index of its first character, "@" or ":", and the text from there to the
 * caret.
 */
export interface TypedQuery {
  readonly start: number;
  readonly query: string;
}

export interface TypedQueryOptions {
  readonly textareaRef: RefObject<HTMLTextAreaElement | null>;
  /** The text in the text area. */
  readonly content: string;
  readonly find: (text: string, caret: number) => TypedQuery | undefined;
  readonly dropdownWidth?: number;
}

export interface OpenQuery extends TypedQuery {
  readonly place: DropdownPlace;
}

export interface TypedQueryState {
  /** Undefined while no list is open. */
  readonly open: OpenQuery | undefined;
  readonly close: () => void;
  readonly renderPortal: CaretDropdown['renderPortal'];
}

const CARET_KEYS = new Set(['ArrowLeft', 'ArrowRight', 'Home', 'End']);

/** Tracks the word at the caret while the user types or moves the caret. */
export function useTypedQuery({ textareaRef, content, find, dropdownWidth }: TypedQueryOptions): TypedQueryState {
  const [open, setOpen] = useState<OpenQuery>();
  const close = () => setOpen(undefined);
  const { computeBottomPosition, renderPortal } = useCaretDropdown({
    textareaRef,
    isOpen: open !== undefined,
    onClose: close,
    dropdownWidth,
  });

  const check = useEffectEvent(() => {
    const field = textareaRef.current;
    const typed = field && document.activeElement === field ? find(field.value, field.selectionStart) : undefined;
    setOpen(
      typed && field ? { ...typed, place: computeBottomPosition(caretCoordinates(field, typed.start)) } : undefined,
    );
  });
  useEffect(() => check(), [content]);
  useEffect(() => {
    const field = textareaRef.current;
    if (!field) return undefined;
    const stop = new AbortController();
    field.addEventListener('click', () => check(), { signal: stop.signal });
    field.addEventListener('keyup', ({ key }) => CARET_KEYS.has(key) && check(), { signal: stop.signal });
    return () => stop.abort();
  }, [textareaRef]);
  return { open, close, renderPortal };
}
