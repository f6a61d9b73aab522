import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

/** With the names of all emoji, it is larger than the conversation's code. */
export const EmojiPicker = lazyPart('elsewhere', async () => (await import('./emoji-picker.tsx')).EmojiPicker);
