import type { MouseEvent } from 'react';

export interface PressHandlers {
  readonly onMouseDown: (event: MouseEvent) => void;
  readonly onClick: () => void;
}

/**
 * Handlers for the rows of a list beside a text area. They leave the focus in the text area, which keeps a phone's
 * keyboard open. Only the click chooses: if the list closed earlier, a finger's click would hit what is below it.
 */
export const pressHandlers = (activate: () => void): PressHandlers => ({
  onMouseDown: (event) => event.preventDefault(),
  onClick: activate,
});
