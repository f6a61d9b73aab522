import { cachedAttachmentUrl, openEncryptedAttachment } from '#src/core/media/attachment-urls.ts';
import { policyMediaUrl, type MediaPolicy } from '#src/core/media/media-policy.ts';
import { entryOf } from './attachment-entries.ts';
import type { Attachment } from './types.ts';

const TIMEOUT_MS = 60_000;
const CROPPED_TYPES: ReadonlySet<string> = new Set(['image/jpeg', 'image/png', 'image/webp', 'image/bmp', 'image/gif']);

export const canBeCropped = ({ entries }: Attachment): boolean => CROPPED_TYPES.has(entryOf(entries, 'm') ?? '');

/**
 * The image as it will be sent. Files uploaded here are still in memory; a GIF from the web is fetched like any other
 * image.
 */
export async function readAttachedPicture(
  { encryption, entries, label, url }: Attachment,
  policy: MediaPolicy,
): Promise<File> {
  const type = entryOf(entries, 'm') ?? '';
  const source = encryption
    ? await openEncryptedAttachment(url, encryption, type)
    : (cachedAttachmentUrl(url) ?? policyMediaUrl(url, policy));
  if (!source) throw new Error('The picture lies in a private network');
  const response = await fetch(source, { signal: AbortSignal.timeout(TIMEOUT_MS) });
  if (!response.ok) throw new Error(`The picture could not be read: ${response.status}`);
  return new File([await response.blob()], label, { type });
}
