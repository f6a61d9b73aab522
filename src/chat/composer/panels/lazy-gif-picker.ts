import { lazyPart } from '#src/shell/ui/lazy-part.tsx';

export const GifPicker = lazyPart('elsewhere', async () => (await import('../gifs/gif-picker.tsx')).GifPicker);
