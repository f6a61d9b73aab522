import type { RefObject } from 'react';
import type { Edit } from '../text/model/types.ts';

export interface TextInsertion {
  readonly insertAtCursor: (edit: Edit) => void;
  /** Replaces the selection. */
  readonly insertEmoji: (text: string) => void;
}

/** Inserts text into a controlled plain-text field. For fields with mentions use `RichTextArea`. */
export function useTextInsertion(
  fieldRef: RefObject<HTMLTextAreaElement | HTMLInputElement | null>,
  _content: string,
  setContent: (content: string) => void,
): TextInsertion {
  const insertAtCursor = ({ start, end, replacement }: Edit) => {
    const value = fieldRef.current?.value ?? '';
    setContent(value.slice(0, start) + replacement + value.slice(end));
    requestAnimationFrame(() => {
      fieldRef.current?.focus();
      fieldRef.current?.setSelectionRange(start + replacement.length, start + replacement.length);
    });
  };
  const insertEmoji = (text: string) => {
    const field = fieldRef.current;
    if (!field) return setContent(text);
    const start = field.selectionStart ?? field.value.length;
    return insertAtCursor({ start, end: field.selectionEnd ?? start, replacement: text });
  };
  return { insertAtCursor, insertEmoji };
}
