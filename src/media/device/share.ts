// Shares links and files with other apps, through the share sheet of the phone or the browser.
import { isNativePlatform } from '#src/core/config/platform.ts';
import { downloadFileName, sanitizeFileName } from '#src/core/media/file-names.ts';
import { sniffImageMime } from '#src/core/media/sniff-image-mime.ts';
import { nativePlugin } from '#src/core/native/native-plugin.ts';
import { writePhoneFile } from '#src/core/native/phone-files.ts';
import { acceptsFiles } from './can-share.ts';

interface ShareContent {
  readonly title?: string | undefined;
  readonly text?: string | undefined;
}

export interface ShareFileOptions extends ShareContent {
  readonly mime?: string | undefined;
  /** The URL that determines the file name. */
  readonly nameHint?: string;
  readonly dialogTitle?: string;
}

const phoneShare = nativePlugin<{
  share(options: ShareContent & { url?: string; files?: string[]; dialogTitle?: string | undefined }): Promise<unknown>;
}>('Share');

/** For phones. Also rejects if the user closes the sheet, because the text may not have been shared then. */
export async function shareTextOnPhone(content: Required<ShareContent> & { readonly dialogTitle: string }) {
  await phoneShare.share({ ...content });
}

/**
 * Call it only if `canShare` returns true. Resolves to false if sharing has failed. Closing the sheet isn't a failure.
 */
export async function shareLink({
  dialogTitle,
  ...link
}: Required<ShareContent> & { readonly url: string; readonly dialogTitle: string }): Promise<boolean> {
  try {
    await (isNativePlatform() ? phoneShare.share({ ...link, dialogTitle }) : navigator.share(link));
    return true;
  } catch (error) {
    return isNativePlatform() || (error instanceof DOMException && error.name === 'AbortError');
  }
}

/** Resolves to false if the file can't be loaded or shared. */
export async function shareFileFromUrl(
  url: string,
  { mime, nameHint = url, title, text, dialogTitle = title }: ShareFileOptions = {},
): Promise<boolean> {
  const file = await fetchFile(url, nameHint, mime).catch(() => undefined);
  if (!file) return false;
  if (isNativePlatform()) {
    try {
      const uri = await writePhoneFile('CACHE', sanitizeFileName(file.name), new Uint8Array(await file.arrayBuffer()));
      // Also rejects if the user closes the sheet.
      await phoneShare.share({ title, text, files: [uri], dialogTitle }).catch(() => {});
      return true;
    } catch {
      return false;
    }
  }
  if (!acceptsFiles([file])) return false;
  try {
    await navigator.share({ files: [file], title, text });
    return true;
  } catch (error) {
    return error instanceof DOMException && error.name === 'AbortError';
  }
}

/** Opens a URL outside the app. */
export async function shareUrl(url: string): Promise<void> {
  if (isNativePlatform()) await phoneShare.share({ url }).catch(() => {}); // The user has closed the sheet.
  else window.open(url, '_blank', 'noopener,noreferrer');
}

async function fetchFile(url: string, nameHint: string, mime: string | undefined): Promise<File> {
  const response = await fetch(url);
  if (!response.ok) throw new Error(`Failed to fetch: ${response.status}`);
  const bytes = new Uint8Array(await response.arrayBuffer());
  const served = response.headers.get('content-type')?.split(';', 1)[0]?.trim();
  const known = mime || (served === 'application/octet-stream' ? undefined : served);
  const type = known || sniffImageMime(bytes) || '';
  return new File([bytes], downloadFileName(nameHint, type), { type: type || 'application/octet-stream' });
}
