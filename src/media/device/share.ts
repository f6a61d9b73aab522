// Hands links and files to other programs: through the phone's share sheet, or the browser's.
import { isNativePlatform } from '#src/core/config/platform.ts';
import { downloadFileName, sanitizeFileName } from '#src/core/media/file-names.ts';
import { sniffImageMime } from '#src/core/media/file-types.ts';
import { nativePlugin } from '#src/core/native/native-plugin.ts';
import { writePhoneFile } from '#src/core/native/phone-files.ts';
import { acceptsFiles } from './can-share.ts';

interface ShareContent {
  readonly title?: string | undefined;
  readonly text?: string | undefined;
}

export interface ShareFileOptions extends ShareContent {
  readonly mime?: string | undefined;
  /** The address that names the file. */
  readonly nameHint?: string;
  readonly dialogTitle?: string;
}

const phoneShare = nativePlugin<{
  share(options: ShareContent & { url?: string; files?: string[]; dialogTitle?: string | undefined }): Promise<unknown>;
}>('Share');

/** For phones. It also fails when somebody closes the sheet: nobody can tell then that the text has gone anywhere. */
export async function shareTextOnPhone(content: Required<ShareContent> & { readonly dialogTitle: string }) {
  await phoneShare.share({ ...content });
}

/** Offered only where `canShare` holds. False when nobody could take the link; closing the sheet is no failure. */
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

/** False when there is nothing to share or nobody takes it. */
export async function shareFileFromUrl(
  url: string,
  { mime, nameHint = url, title, text, dialogTitle = title }: ShareFileOptions = {},
): Promise<boolean> {
  const file = await fetchFile(url, nameHint, mime).catch(() => undefined);
  if (!file) return false;
  if (isNativePlatform()) {
    try {
      const uri = await writePhoneFile('CACHE', sanitizeFileName(file.name), new Uint8Array(await file.arrayBuffer()));
      // The sheet also fails when somebody closes it.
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

/** Leaves the program with an address. */
export async function shareUrl(url: string): Promise<void> {
  if (isNativePlatform()) await phoneShare.share({ url }).catch(() => {}); // Somebody has closed the sheet.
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
