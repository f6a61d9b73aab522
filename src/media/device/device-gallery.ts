// The photos and videos of an Android phone, for choosing and saving them.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { isAndroid } from '#src/core/config/platform.ts';
import { isNativePluginAvailable, nativePlugin } from '#src/core/native/native-plugin.ts';
import { webViewUrl } from '#src/core/native/phone-files.ts';

export interface GalleryItem {
  readonly id: string;
  /** Of the file on the phone. */
  readonly uri: string;
  readonly name?: string;
  readonly mime?: string;
  /** In bytes; 0 if unknown. */
  readonly size: number;
  readonly video: boolean;
  /** Length of a video, in milliseconds. */
  readonly duration: number;
  /** In seconds. */
  readonly modified: number;
}

export interface GalleryPage {
  readonly items: readonly GalleryItem[];
  /** Whether there are older items. */
  readonly more: boolean;
}

const PLUGIN = 'MediaGallery';
const PAGE_SIZE = 60;
const MAX_THUMBNAILS = 500;
/** File extensions that differ from the MIME subtype. */
const EXTENSIONS: Readonly<Record<string, string>> = { jpeg: 'jpg', quicktime: 'mov' };

export const mediaGallery = nativePlugin<{
  checkAccess(): Promise<{ access: string }>;
  requestAccess(): Promise<{ access: string }>;
  openSettings(): Promise<void>;
  list(options: { limit: number; offset: number }): Promise<GalleryPage>;
  thumbnail(options: { id: string; video: boolean; modified: number }): Promise<{ path: string }>;
  saveToDevice(options: { filename: string; data: string; mime: string }): Promise<{ location: string }>;
}>(PLUGIN);

export const isMediaGalleryAvailable = (): boolean => isAndroid() && isNativePluginAvailable(PLUGIN);

export const checkGalleryAccess = async (): Promise<string> => (await mediaGallery.checkAccess()).access;
export const requestGalleryAccess = async (): Promise<string> => (await mediaGallery.requestAccess()).access;
export const openGallerySettings = (): Promise<void> => mediaGallery.openSettings();
export const listGalleryMedia = (offset: number, limit = PAGE_SIZE): Promise<GalleryPage> =>
  mediaGallery.list({ limit, offset });

/** The least recently used one is evicted first. */
const thumbnails = new BoundedMap<string, Promise<string>>(MAX_THUMBNAILS);

export function galleryThumbnailUrl({ id, video, modified }: GalleryItem): Promise<string> {
  const key = `${video ? 'v' : 'i'}${id}-${modified}`;
  const thumbnail =
    thumbnails.get(key) ?? mediaGallery.thumbnail({ id, video, modified }).then(({ path }) => webViewUrl(path));
  thumbnails.renew(key, thumbnail);
  // The next call tries again.
  thumbnail.catch(() => thumbnails.get(key) === thumbnail && thumbnails.delete(key));
  return thumbnail;
}

export const galleryItemUrl = ({ uri }: GalleryItem): string => webViewUrl(uri);

/** The file, for attaching it to a message. */
export async function galleryItemFile(item: GalleryItem): Promise<File> {
  const { id, name, mime, video, modified } = item;
  const response = await fetch(galleryItemUrl(item));
  if (!response.ok) throw new Error(`Could not read ${name || 'media'} (${response.status})`);
  const blob = await response.blob();
  const type = mime || blob.type;
  const subtype = /^[^/]+\/([^;+]+)/.exec(type)?.[1];
  const extension = subtype ? `.${EXTENSIONS[subtype] ?? subtype}` : '';
  return new File([blob], name || `${video ? 'video' : 'image'}-${id}${extension}`, {
    type,
    lastModified: modified * 1000,
  });
}
