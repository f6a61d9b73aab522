import { leaveFocusTo } from '#src/shell/ui/focus/focus-return.ts';

/** Returns the focus to the text box when a part of the composer is about to be removed. */
export function leaveFocusToText(part: Element | null): void {
  const text = part?.closest('.composer-box')?.querySelector('textarea');
  if (part && text) leaveFocusTo(part, text);
}
