// What the phone or the browser can share with other apps. Menus check this before they offer it.
import { isNativePlatform } from '#src/core/config/platform.ts';

// Missing in some browsers, contrary to the types.
const page = (): Partial<Pick<Navigator, 'share' | 'canShare'>> | undefined => globalThis.navigator;

export const canShare = (): boolean => isNativePlatform() || page()?.share !== undefined;

export const canShareFiles = (): boolean =>
  isNativePlatform() || acceptsFiles([new File([], 'probe.png', { type: 'image/png' })]);

export function acceptsFiles(files: File[]): boolean {
  try {
    return page()?.canShare?.({ files }) === true;
  } catch {
    return false;
  }
}
