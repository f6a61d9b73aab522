import type { FocusEvent } from 'react';

/** The `onFocus` of a text area that opens with a text in it. Browsers would put the caret before its first word. */
export const caretToEnd = ({ currentTarget: field }: FocusEvent<HTMLTextAreaElement>): void =>
  field.setSelectionRange(field.value.length, field.value.length);
