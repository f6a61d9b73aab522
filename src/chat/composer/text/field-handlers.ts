import type { ChangeEvent, ClipboardEvent, CompositionEvent, KeyboardEvent } from 'react';
import type { RichText } from './use-rich-text.ts';

type Field = HTMLTextAreaElement;

/** Event handlers for the text area. */
export interface FieldHandlers {
  readonly onChange: (event: ChangeEvent<Field>) => void;
  /** Returns true if the key was a formatting shortcut and has been handled. */
  readonly onKeyDown: (event: KeyboardEvent<Field>) => boolean;
  readonly onCopy: (event: ClipboardEvent<Field>) => void;
  readonly onCut: (event: ClipboardEvent<Field>) => void;
  readonly onCompositionStart: (event: CompositionEvent<Field>) => void;
  readonly onCompositionEnd: (event: CompositionEvent<Field>) => void;
}

export function fieldHandlers({ handle, ...rich }: RichText): FieldHandlers {
  const copy = (event: ClipboardEvent<Field>): boolean => {
    const isCopied = handle.copySelection(event.clipboardData);
    if (isCopied) event.preventDefault();
    return isCopied;
  };
  return {
    onChange: rich.onChange,
    onKeyDown: rich.handleKeyDown,
    onCopy: copy,
    onCut: (event) => {
      if (copy(event)) handle.insertAtSelection('');
    },
    onCompositionStart: rich.onCompositionStart,
    onCompositionEnd: rich.onCompositionEnd,
  };
}
