// Prepares a file and uploads it: removes its metadata, compresses it, and encrypts it if the chat is encrypted.
import { asDataUrl } from '#src/core/base64.ts';
import { getActivePubkey } from '#src/core/config/active-account.ts';
import { rememberAttachmentBlob } from '#src/core/media/attachment-urls.ts';
import { isWebxdcMime, mimeFromExtension, modelMimeForExtension } from '#src/core/media/file-types.ts';
import { lazyModule } from '#src/core/waves.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import {
  canDecodeImage,
  sniffCameraImageMime,
  stripUndecodableImage,
} from '#src/media/metadata/pictures/undecodable-images.ts';
import { FILM_SNIFF_BYTES, sniffVideoMime } from '#src/media/metadata/videos/sniff-video.ts';
import { prepareImageForUpload } from '#src/media/prepare/prepare-image-for-upload.ts';
import { prepareVideo } from '#src/media/prepare/video/prepare-video.ts';
import { preflightRefusalText } from '#src/media/upload/refusals.ts';
import { sealFile } from '#src/media/upload/seal-file.ts';
import type { MediaUploads } from '#src/media/upload/use-upload-file.ts';
import { withEntry } from './attachment-entries.ts';
import { pictureOfModel } from './model-picture.ts';
import type { Attachment, AttachmentEntries, SourceOptions, UploadSource } from './types.ts';

const loadMiniApps = lazyModule('elsewhere', () => import('#src/media/prepare/describe-mini-app.ts'));

const MESSAGES = messageDescriptorMap({
  fileTooLarge: { id: 'chatComposer.fileTooLarge', defaultMessage: 'File too large' },
  encryptedLimit: {
    id: 'chatComposer.encryptedLimit',
    defaultMessage:
      'Encrypted attachments are limited to {size} MB on this device, since they are sealed and opened in memory.',
  },
  notCompressed: {
    id: 'chatComposer.videoNotCompressed',
    defaultMessage: "This video couldn't be compressed under it.",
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
/** Encrypted files are encrypted and decrypted in memory. */
const ENCRYPTED_FILE_LIMIT = 100 * MIB;
const ENCRYPTED_VIDEO_LIMIT = 500 * MIB;
/** Caching larger files would take too much memory. */
const MAX_KEPT_BYTES = 64 * MIB;
/** The size of the AES-GCM authentication tag. */
const TAG_BYTES = 16;
const OPAQUE = 'application/octet-stream';

/** The file can't be uploaded. The user is shown the reason. */
export class AttachmentRefusal extends Error {
  readonly title: string;
  /** Retrying might succeed. */
  readonly mayPass: boolean;
  constructor(title: 'fileTooLarge' | 'cantUpload', description: string, mayPass = false) {
    super(description);
    this.title = translate(MESSAGES[title]);
    this.mayPass = mayPass;
  }
}

export interface AttachmentUpload extends SourceOptions {
  readonly uploads: MediaUploads;
  readonly isEncrypted: boolean;
  readonly signal: AbortSignal;
  /** The file may be deleted after this time, in Unix seconds. */
  readonly expiration?: number | undefined;
  /** From 0 to 1, while a video is being compressed. */
  readonly onProgress?: (fraction: number) => void;
  readonly onUploading?: () => void;
}

/** Rejects a file by its declared size, before it is read. */
export function requireSourceFits({ name, size = 0, type }: UploadSource, isEncrypted: boolean): void {
  const mime = type || mimeFromExtension(extensionOf(name));
  if (isEncrypted) requireWithinLimit(size, mime.startsWith('video/') ? ENCRYPTED_VIDEO_LIMIT : ENCRYPTED_FILE_LIMIT);
}

export async function uploadAttachment(picked: File, options: AttachmentUpload): Promise<Attachment> {
  const { isEncrypted, signal, uploads } = options;
  const file = await withDetectedType(picked);
  requireSourceFits(file, isEncrypted);
  const isVideo = file.type.startsWith('video/');
  const askServers = async ({ size, type }: File) => {
    const descriptor = isEncrypted ? { size: size + TAG_BYTES, type: OPAQUE } : { size, type };
    const refusal = await uploads.preflight(descriptor, signal);
    if (refusal) throw new AttachmentRefusal('cantUpload', preflightRefusalText(refusal), true);
  };
  // Images and videos are compressed first, so the servers are asked about the result.
  const shrinks = isVideo || file.type.startsWith('image/');
  if (!shrinks) await askServers(file);
  signal.throwIfAborted();

  const prepared = await prepare(file, options);
  signal.throwIfAborted();
  if (isEncrypted) requireWithinLimit(prepared.file.size, ENCRYPTED_FILE_LIMIT, isVideo);
  if (shrinks) await askServers(prepared.file);

  const { url, encryption, entries } = await uploadSealed(prepared.file, options);
  // An encrypted poster would need a key of its own, which readers don't have. They see the BlurHash instead.
  const poster = prepared.poster && !isEncrypted ? await uploadPoster(prepared.poster, options) : undefined;
  return {
    url,
    encryption,
    label: picked.name,
    icon: prepared.poster && !file.type.startsWith('image/') ? await asDataUrl(prepared.poster) : undefined,
    entries: describe(entries, { ...prepared, poster }, picked, options),
  };
}

/** Uploads a file unchanged to the account's media servers, encrypted if the chat is. */
export async function uploadSealed(
  file: File,
  { expiration, isEncrypted, onUploading, signal, uploads }: AttachmentUpload,
): Promise<Omit<Attachment, 'label'>> {
  const { file: sent, hash, encryption } = await sealFile(file, isEncrypted);
  signal.throwIfAborted();
  onUploading?.();
  const tags = await uploads.upload(sent, { signal, expiration, hash, mustStayAsItIs: isEncrypted });
  signal.throwIfAborted();
  const url = tags[0]?.[1];
  if (!url) throw new Error('The media server has named no address');
  if (file.size <= MAX_KEPT_BYTES) rememberAttachmentBlob(url, encryption, file);
  // For encrypted files, the servers' `ox` is the hash of the encrypted data, but readers compare it with the decrypted
  // file.
  return { url, encryption, entries: encryption ? withEntry(tags, 'ox', undefined) : tags };
}

/** The poster's URL; `undefined` if its upload fails, because the file can be sent without it. */
async function uploadPoster(poster: File, options: AttachmentUpload): Promise<string | undefined> {
  try {
    return (await options.uploads.upload(poster, options))[0]?.[1];
  } catch {
    options.signal.throwIfAborted();
    return undefined;
  }
}

const extensionOf = (name: string): string => /\.([^.]+)$/.exec(name)?.[1]?.toLowerCase() ?? '';

/**
 * Many systems report no MIME type or a wrong one. Photos and videos are recognised by their content, so that their
 * metadata is always removed.
 */
async function withDetectedType(file: File): Promise<File> {
  const extension = extensionOf(file.name);
  const named = modelMimeForExtension(extension) ?? (file.type || mimeFromExtension(extension));
  const isKnown = /^(?:image|video|audio|model)\//.test(named);
  const head = new Uint8Array(isKnown ? [] : await file.slice(0, FILM_SNIFF_BYTES).arrayBuffer());
  const type = sniffCameraImageMime(head) ?? sniffVideoMime(head) ?? named;
  return type === file.type ? file : new File([file], file.name, { type, lastModified: file.lastModified });
}

function requireWithinLimit(size: number, limit: number, wasCompressed = false): void {
  if (size <= limit) return;
  const text = translate(MESSAGES.encryptedLimit, { size: Math.round(limit / MIB) });
  throw new AttachmentRefusal('fileTooLarge', wasCompressed ? `${text} ${translate(MESSAGES.notCompressed)}` : text);
}

interface Prepared {
  readonly file: File;
  readonly dim?: string | undefined;
  readonly blurhash?: string | undefined;
  /** In seconds. */
  readonly duration?: number | undefined;
  readonly poster?: File | undefined;
  /** Further `imeta` entries. */
  readonly facts?: Readonly<Record<string, string>> | undefined;
}

async function prepare(file: File, { isEncrypted, onProgress, signal }: AttachmentUpload): Promise<Prepared> {
  if (file.type.startsWith('video/')) {
    const { file: clean, ...seen } = await prepareVideo(file, { signal, onProgress });
    if (!clean) throw new AttachmentRefusal('cantUpload', translate(MESSAGES.videoMetadataNotRemovable));
    return { file: clean, ...seen };
  }
  if (isWebxdcMime(file.type) || /\.xdc$/i.test(file.name)) {
    const { describeMiniApp } = await loadMiniApps();
    return { file, facts: await describeMiniApp(file, getActivePubkey() ?? '') };
  }
  if (!file.type.startsWith('image/')) return { file, poster: await pictureOfModel(file) };
  if (await canDecodeImage(file, file.type)) return prepareImageForUpload(file, !isEncrypted);
  const clean = await stripUndecodableImage(file);
  if (!clean) throw new AttachmentRefusal('cantUpload', translate(MESSAGES.metadataNotRemovable));
  return { file: clean };
}

interface Description extends Omit<Prepared, 'poster'> {
  readonly poster?: string | undefined;
}

function describe(
  tags: AttachmentEntries,
  { file, dim, blurhash, duration, poster, facts: others }: Description,
  picked: File,
  { spoiler }: SourceOptions,
): AttachmentEntries {
  const [kind = ''] = file.type.split('/', 1);
  const isSeen = kind === 'image' || kind === 'video';
  const isFile = !isSeen && kind !== 'audio';
  const facts: Readonly<Record<string, string | undefined>> = {
    m: file.type,
    dim,
    blurhash,
    duration: duration === undefined ? undefined : String(duration),
    image: kind === 'image' ? undefined : poster,
    thumb: poster,
    name: kind === 'image' ? undefined : picked.name,
    size: isFile ? String(picked.size) : undefined,
    'content-warning': spoiler && isSeen ? 'spoiler' : undefined,
    ...others,
  };
  return Object.entries(facts).reduce(
    (entries, [name, value]) => (value ? withEntry(entries, name, value) : entries),
    tags,
  );
}
