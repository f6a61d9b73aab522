/** Marks the button of a message that leads to its place in its channel. */
export const JUMP_BUTTON = 'data-jump';
