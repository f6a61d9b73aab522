// Saves files where users find them: in a phone's gallery or Files app, or among a browser's downloads.
import { bytesToBase64 } from '#src/core/base64.ts';
import { isNativePlatform } from '#src/core/config/platform.ts';
import { downloadFileName, sanitizeFileName } from '#src/core/media/file-names.ts';
import { sniffImageMime } from '#src/core/media/sniff-image-mime.ts';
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

/** Browsers may take this long to read a download from its object URL. */
export const DOWNLOAD_READ_MS = 300_000;

export type DownloadResult =
  | { readonly status: 'downloaded'; readonly location: string | undefined }
  /** It couldn't be saved, and was opened instead. */
  | { readonly status: 'opened' };

/** Resolves to a description of where the file is. Undefined in browsers, which don't tell. */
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

/** Browsers don't report whether a download succeeds. */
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
 * `nameHint`: the URL that determines the file name, if `url` is an object URL with decrypted data. If saving fails,
 * the URL is opened instead. Object URLs can't be opened, so the call rejects for them.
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

/** Text of the toast after a download. */
export const downloadLocationText = (location: string | undefined): string =>
  location ? translate(MESSAGES.savedIn, { location }) : translate(MESSAGES.checkDownloads);
