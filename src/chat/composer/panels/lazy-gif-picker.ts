import { getBuildConfig } from '#src/core/config/build-config.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

/** Whether this deployment has a service for searching GIFs. */
export const HAS_GIF_SEARCH = Boolean(getBuildConfig('KLIPY_API_KEY')?.trim() || getBuildConfig('GIFVERSE_ORIGIN'));

export const GifPicker = lazyPart('elsewhere', async () => (await import('../gifs/gif-picker.tsx')).GifPicker);
