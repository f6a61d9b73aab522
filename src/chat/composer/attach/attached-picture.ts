import { cachedAttachmentUrl, openEncryptedAttachment } from '#src/core/media/attachment-urls.ts';
import { entryOf } from './attachment-entries.ts';
import type { Attachment } from './types.ts';

const CROPPED_TYPES: ReadonlySet<string> = new Set(['image/jpeg', 'image/png', 'image/webp', 'image/bmp', 'image/gif']);

export const canBeCropped = ({ entries }: Attachment): boolean => CROPPED_TYPES.has(entryOf(entries, 'm') ?? '');

/** As it is to be sent. What was uploaded here is still at hand. */
export async function readAttachedPicture({ encryption, entries, label, url }: Attachment): Promise<File> {
  const type = entryOf(entries, 'm') ?? '';
  const source = encryption ? await openEncryptedAttachment(url, encryption, type) : (cachedAttachmentUrl(url) ?? url);
  const response = await fetch(source);
  if (!response.ok) throw new Error(`The picture could not be read: ${response.status}`);
  return new File([await response.blob()], label, { type });
}
