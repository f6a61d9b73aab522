// The way of a file from this device into a message: cleaned, made smaller, encrypted where the chat is, and uploaded.
import { encryptAttachmentFile } from '#src/core/media/attachment-crypto.ts';
import { rememberAttachmentBlob } from '#src/core/media/attachment-urls.ts';
import { mimeFromExtension, modelMimeForExtension } from '#src/core/media/file-types.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import {
  canDecodeImage,
  sniffCameraImageMime,
  stripUndecodableImage,
} from '#src/media/metadata/pictures/undecodable-images.ts';
import { stripVideoMetadata } from '#src/media/metadata/videos/strip-video-metadata.ts';
import { prepareImageForUpload } from '#src/media/prepare/prepare-image-for-upload.ts';
import { preflightRefusalText } from '#src/media/upload/refusals.ts';
import type { MediaUploads } from '#src/media/upload/use-upload-file.ts';
import { ENCRYPTED_FILE_LIMIT, encryptedUploadLimit, withEntry } from './attachment-entries.ts';
import type { Attachment, AttachmentEntries } from './types.ts';

const MESSAGES = messageDescriptorMap({
  fileTooLarge: { id: 'chatComposer.fileTooLarge', defaultMessage: 'File too large' },
  encryptedLimit: {
    id: 'chatComposer.encryptedLimit',
    defaultMessage:
      'Encrypted attachments are limited to {size} MB on this device, since they are sealed and opened in memory.',
  },
  cantUpload: { id: 'chatComposer.cantUpload', defaultMessage: "Can't upload this file" },
  metadataNotRemovable: {
    id: 'chatComposer.metadataNotRemovable',
    defaultMessage: "OSTREL can't remove the location and camera details from this image here, so it wasn't sent.",
  },
  videoMetadataNotRemovable: {
    id: 'chatComposer.videoMetadataNotRemovable',
    defaultMessage: "OSTREL can't remove the location and camera details from this video, so it wasn't sent.",
  },
});

const MIB = 2 ** 20;
/** Copies of larger files would take the device's memory. */
const MAX_KEPT_BYTES = 64 * MIB;
/** AES-GCM adds this to a file. */
const TAG_BYTES = 16;

/** The file stays here, and the person reads why. */
export class AttachmentRefusal extends Error {
  readonly title: string;
  constructor(title: keyof typeof MESSAGES, description: string) {
    super(description);
    this.title = translate(MESSAGES[title]);
  }
}

export interface AttachmentUpload {
  readonly uploads: MediaUploads;
  readonly isEncrypted: boolean;
  readonly signal: AbortSignal;
  /** Unix seconds until which the file is needed. */
  readonly expiration?: number | undefined;
  readonly onUploading: () => void;
}

export async function uploadAttachment(picked: File, options: AttachmentUpload): Promise<Attachment> {
  const { isEncrypted, signal, uploads } = options;
  const file = await withDetectedType(picked);
  requireWithinLimit(file.size, encryptedUploadLimit(file.type, isEncrypted));
  const added = isEncrypted ? TAG_BYTES : 0;
  const askServers = async ({ size, type }: File) => {
    const refusal = await uploads.preflight({ size: size + added, type: isEncrypted ? OPAQUE : type }, signal);
    if (refusal) throw new AttachmentRefusal('cantUpload', preflightRefusalText(refusal));
  };
  const isPicture = file.type.startsWith('image/');
  if (!isPicture && !file.type.startsWith('video/')) await askServers(file);

  const prepared = await prepare(file);
  signal.throwIfAborted();
  if (isEncrypted) requireWithinLimit(prepared.file.size, ENCRYPTED_FILE_LIMIT);
  if (isPicture || file.type.startsWith('video/')) await askServers(prepared.file);

  const sealed = isEncrypted ? await encryptAttachmentFile(prepared.file) : undefined;
  signal.throwIfAborted();
  options.onUploading();
  // Its servers learn neither what an encrypted file is nor what it is called.
  const sent = sealed ? new File([sealed.file], 'file', { type: OPAQUE }) : prepared.file;
  const tags = await uploads.upload(sent, { signal, expiration: options.expiration });
  signal.throwIfAborted();
  const url = tags[0]?.[1];
  if (!url) throw new Error('The media server has named no address');

  const encryption = sealed && {
    algorithm: 'aes-gcm',
    key: sealed.key,
    nonce: sealed.nonce,
    ox: sealed.originalHash,
  };
  if (prepared.file.size <= MAX_KEPT_BYTES) rememberAttachmentBlob(url, encryption, prepared.file);
  return { url, encryption, label: picked.name, entries: describe(tags, prepared, picked) };
}

const OPAQUE = 'application/octet-stream';

/** Many systems name no type, or a wrong one. */
async function withDetectedType(file: File): Promise<File> {
  const extension = /\.([^.]+)$/.exec(file.name)?.[1]?.toLowerCase() ?? '';
  const named = modelMimeForExtension(extension) ?? (file.type || mimeFromExtension(extension));
  const isKnown = /^(?:image|video|audio|model)\//.test(named);
  const sniffed = isKnown ? undefined : sniffCameraImageMime(new Uint8Array(await file.slice(0, 64).arrayBuffer()));
  const type = sniffed ?? named;
  return type === file.type ? file : new File([file], file.name, { type, lastModified: file.lastModified });
}

function requireWithinLimit(size: number, limit: number): void {
  if (size <= limit) return;
  const text = translate(MESSAGES.encryptedLimit, { size: Math.round(limit / MIB) });
  throw new AttachmentRefusal('fileTooLarge', text);
}

interface Prepared {
  readonly file: File;
  readonly dim?: string | undefined;
  readonly blurhash?: string | undefined;
}

async function prepare(file: File): Promise<Prepared> {
  if (file.type.startsWith('video/')) {
    const clean = await stripVideoMetadata(file);
    if (!clean) throw new AttachmentRefusal('cantUpload', translate(MESSAGES.videoMetadataNotRemovable));
    return { file: clean };
  }
  if (!file.type.startsWith('image/')) return { file };
  if (await canDecodeImage(file, file.type)) return prepareImageForUpload(file);
  const clean = await stripUndecodableImage(file);
  if (!clean) throw new AttachmentRefusal('cantUpload', translate(MESSAGES.metadataNotRemovable));
  return { file: clean };
}

function describe(tags: AttachmentEntries, { file, dim, blurhash }: Prepared, picked: File): AttachmentEntries {
  const isSeen = /^(?:image|video|audio)\//.test(file.type);
  let entries = withEntry(tags, 'm', file.type);
  if (dim) entries = withEntry(entries, 'dim', dim);
  if (blurhash) entries = withEntry(entries, 'blurhash', blurhash);
  if (!isSeen || file.type.startsWith('video/')) entries = withEntry(entries, 'name', picked.name);
  return isSeen ? entries : withEntry(entries, 'size', String(picked.size));
}
