import type { FocusEvent } from 'react';

/** An `onFocus` handler for text areas with initial text. Without it, browsers place the caret at the beginning. */
export const caretToEnd = ({ currentTarget: field }: FocusEvent<HTMLTextAreaElement>): void =>
  field.setSelectionRange(field.value.length, field.value.length);
