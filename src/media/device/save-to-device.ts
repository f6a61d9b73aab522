// Saves files where people find them: in the gallery or the Files of a phone, or among the downloads of a browser.
import { bytesToBase64 } from '#src/core/base64.ts';
import { isNativePlatform } from '#src/core/config/platform.ts';
import { downloadFileName, sanitizeFileName } from '#src/core/media/file-names.ts';
import { sniffImageMime } from '#src/core/media/file-types.ts';
import { writePhoneFile } from '#src/core/native/phone-files.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { isMediaGalleryAvailable, mediaGallery } from './device-gallery.ts';
import { shareUrl } from './share.ts';

const MESSAGES = messageDescriptorMap({
  iosLocation: { id: 'downloadFile.iosLocation', defaultMessage: 'the OSTREL folder in Files' },
  savedIn: { id: 'downloadFile.savedIn', defaultMessage: "You'll find it in {location}." },
  checkDownloads: { id: 'downloadFile.checkDownloads', defaultMessage: 'Check your downloads folder.' },
});

/** Browsers read a download from its object URL for as long as they like. */
export const DOWNLOAD_READ_MS = 300_000;

export type DownloadResult =
  | { readonly status: 'downloaded'; readonly location: string | undefined }
  /** It could not be saved and was opened instead. */
  | { readonly status: 'opened' };

/** Returns where the file went, in words; browsers don't tell. */
export async function saveBytesToDevice(
  name: string,
  bytes: Uint8Array<ArrayBuffer>,
  mime: string,
): Promise<string | undefined> {
  if (isMediaGalleryAvailable()) {
    const file = { filename: sanitizeFileName(name), data: bytesToBase64(bytes), mime };
    return (await mediaGallery.saveToDevice(file)).location;
  }
  if (isNativePlatform()) {
    await writePhoneFile('DOCUMENTS', sanitizeFileName(name), bytes);
    return translate(MESSAGES.iosLocation);
  }
  downloadBytes(name, bytes);
  return undefined;
}

/** Browsers keep to themselves what becomes of it. */
export function downloadBytes(name: string, content: BlobPart): void {
  const url = URL.createObjectURL(new Blob([content], { type: 'application/octet-stream' }));
  const link = document.createElement('a');
  link.href = url;
  link.download = name;
  link.hidden = true;
  document.body.append(link);
  link.click();
  link.remove();
  setTimeout(() => URL.revokeObjectURL(url), DOWNLOAD_READ_MS);
}

/**
 * `nameHint` is the address that names the file, when `url` only holds its decrypted bytes. What can't be saved is
 * opened; decrypted bytes have no address to open, so their failure is the caller's.
 */
export async function downloadUrl(
  url: string,
  { nameHint = url, mime = '' }: { readonly nameHint?: string; readonly mime?: string | undefined } = {},
): Promise<DownloadResult> {
  try {
    const response = await fetch(url);
    if (!response.ok) throw new Error(`Failed to fetch: ${response.status}`);
    const bytes = new Uint8Array(await response.arrayBuffer());
    const type = sniffImageMime(bytes) ?? (mime || response.headers.get('content-type') || 'application/octet-stream');
    const location = await saveBytesToDevice(downloadFileName(nameHint, mime), bytes, type);
    return { status: 'downloaded', location };
  } catch (error) {
    if (url.startsWith('blob:')) throw error;
    await shareUrl(url);
    return { status: 'opened' };
  }
}

/** For the notice that follows a download. */
export const downloadLocationText = (location: string | undefined): string =>
  location ? translate(MESSAGES.savedIn, { location }) : translate(MESSAGES.checkDownloads);
