// What the phone or the browser can hand to other programs. Menus ask before they offer it.
import { isNativePlatform } from '#src/core/config/platform.ts';

// Missing in some browsers, whatever the types say.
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
