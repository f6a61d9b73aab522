/**
 * Chat messages, direct messages and thread replies. Readers ignore edits of anything else: the question of a poll, for
 * example, must stay the one that people have answered.
 */
export const EDITABLE_KINDS: readonly number[] = [9, 14, 1111];
