// Images of encrypted communities, such as their icons. Media servers store them encrypted, and only members can read
// the keys.
import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import { openAttachment } from '#src/core/media/attachment-crypto.ts';
import { fetchAttachment } from '#src/core/media/attachment-download.ts';
import { sniffImageMime } from '#src/core/media/sniff-image-mime.ts';
import { mediaSourcesFor, type MediaPolicy } from '#src/core/media/media-policy.ts';
import { DEFAULT_BLOSSOM_SERVERS } from '#src/core/media/media-servers.ts';
import { mediaUrlCandidates } from '#src/core/media/media-urls.ts';
import { prepareImageForUpload } from '../prepare/prepare-image-for-upload.ts';
import { sealFile } from '../upload/seal-file.ts';
import type { MediaUploads } from '../upload/use-upload-file.ts';

const MAX_BYTES = 16 * 2 ** 20;

export interface OpenedImage {
  readonly bytes: Uint8Array<ArrayBuffer>;
  /** "application/octet-stream" if it isn't an image. */
  readonly mime: string;
}

export interface OpenImageOptions {
  readonly signal?: AbortSignal;
  readonly servers?: readonly string[];
  readonly policy?: MediaPolicy;
}

/** Rejects if no server returns the right file. */
export async function openEncryptedImage(
  { url, key, nonce, hash }: EncryptedImageRef,
  { signal, servers = DEFAULT_BLOSSOM_SERVERS, policy = { proxy: '' } }: OpenImageOptions = {},
): Promise<OpenedImage> {
  const { sources } = mediaSourcesFor(mediaUrlCandidates(url, undefined, servers), policy);
  const open = (stored: BufferSource) => openAttachment(stored, { key, nonce, ox: hash });
  const bytes = await fetchAttachment(sources, open, { maxBytes: MAX_BYTES, ...(signal && { signal }) });
  return { bytes, mime: sniffImageMime(bytes) ?? 'application/octet-stream' };
}

/** Removes location and camera data from images. Other files are uploaded unchanged. */
export async function uploadEncryptedImage(
  picked: File,
  { upload }: MediaUploads,
  name = 'image.enc',
): Promise<EncryptedImageRef> {
  const plain = picked.type.startsWith('image/') ? (await prepareImageForUpload(picked)).file : picked;
  const { file, hash, encryption } = await sealFile(plain, true);
  const [first] = await upload(new File([file], name, { type: file.type }), { hash, mustStayAsItIs: true });
  const { key = '', nonce = '', ox = '' } = encryption ?? {};
  return { url: first?.[1] ?? '', key, nonce, hash: ox };
}
