import { leaveFocusTo } from '#src/shell/ui/focus/focus-return.ts';

/** For a part of the composer that is about to go: the person goes on writing. */
export function leaveFocusToText(part: Element | null): void {
  const text = part?.closest('.composer-box')?.querySelector('textarea');
  if (part && text) leaveFocusTo(part, text);
}
