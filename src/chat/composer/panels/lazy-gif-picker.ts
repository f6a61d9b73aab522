import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

export const GifPicker = lazyPart('elsewhere', async () => (await import('../gifs/gif-picker.tsx')).GifPicker);
