/** Marks the button that opens a message at its position in its channel. */
export const JUMP_BUTTON = 'data-jump';
