import { isIos, isNativePlatform } from '../config/platform.ts';

/** Missing in some browsers and on some pages, whatever the types say. */
export const pageClipboard = (): Partial<Clipboard> | undefined => globalThis.navigator?.clipboard;

export const canCopyImage = (): boolean =>
  isNativePlatform() ? isIos() : typeof ClipboardItem !== 'undefined' && pageClipboard()?.write !== undefined;
