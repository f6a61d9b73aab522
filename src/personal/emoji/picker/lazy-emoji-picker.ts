import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

/** With all the emoji there are, it is larger than the conversation. */
export const EmojiPicker = lazyPart('elsewhere', async () => (await import('./emoji-picker.tsx')).EmojiPicker);
