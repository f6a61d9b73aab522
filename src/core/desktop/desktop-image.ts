import { askDesktop, getDesktopShell } from './desktop-shell.ts';

export const canDesktopFetchImage = (): boolean => typeof getDesktopShell()?.fetchImage === 'function';

/** For images on servers that don't allow cross-origin requests. */
export async function desktopFetchImage(url: string): Promise<Blob | null> {
  const image = await askDesktop('fetchImage', [url]);
  return image && new Blob([image.data], { type: image.type });
}
