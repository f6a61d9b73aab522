// Media metadata in events: "imeta" tags (NIP-92), whose entries are a key, a space and a value.
import { bytesToHex } from '@noble/hashes/utils.js';
import { base64ToBytes } from '../base64.ts';
import type { AttachmentEncryption } from '../contracts/media.ts';
import { isHex64 } from '../contracts/ids.ts';
import { sanitizeMediaUrl } from '../urls/sanitize-url.ts';

/** One attachment as described by its sender. Only the shape is checked. */
export interface ImetaInfo {
  readonly url: string;
  readonly thumbnail?: string;
  readonly mime?: string;
  readonly summary?: string;
  /** The topic that connects a mini-app's players. If present, the file is a mini-app. */
  readonly webxdc?: string;
  /** Width, "x" and height. */
  readonly dim?: string;
  readonly blurhash?: string;
  readonly name?: string;
  /** In bytes, as a decimal string. */
  readonly size?: string;
  readonly alt?: string;
  readonly spoiler?: boolean;
  /** The loudness of a recording over time: numbers up to 100, separated by spaces. */
  readonly waveform?: string;
  /** In seconds, as a decimal string. */
  readonly duration?: string;
  readonly fallbacks?: readonly string[];
  readonly encryption?: AttachmentEncryption;
}

/** The URLs by which a profile's images are matched with their metadata. */
interface ProfileImages {
  readonly picture?: string;
  readonly banner?: string;
}

type Tags = readonly (readonly string[])[];

/** All attachments by URL, in the order of their first tag. */
export function parseImetaTags(tags: Tags): Map<string, ImetaInfo> {
  const records = new Map<string, ImetaInfo>();
  for (const [name, ...entries] of tags) {
    if (name !== 'imeta') continue;
    const fields = new Map<string, string>();
    const fallbacks: string[] = [];
    for (const entry of entries) {
      const blank = entry.indexOf(' ');
      if (blank < 0 && entry !== 'content-warning') continue;
      const key = blank < 0 ? entry : entry.slice(0, blank);
      const value = blank < 0 ? '' : entry.slice(blank + 1);
      if (key === 'fallback') fallbacks.push(value);
      else fields.set(key, value);
    }
    const url = fields.get('url');
    if (!url) continue;
    records.set(url, {
      ...describe(url, fields, fallbacks, fields.get('m')),
      summary: fields.get('summary'),
      alt: fields.get('alt') || undefined,
      spoiler: fields.has('content-warning') || undefined,
    });
  }
  return records;
}

/** The file of a message that consists of a single file, from the message's plain tags. */
export function imetaFromTagPairs(url: string, pairs: Tags): ImetaInfo | undefined {
  if (!/^https?:\/\//i.test(url)) return undefined;
  const fields = new Map<string, string>();
  const fallbacks: string[] = [];
  for (const [key, value] of pairs) {
    if (!key || value === undefined) continue;
    if (key === 'fallback') fallbacks.push(value);
    else if (!fields.has(key)) fields.set(key, value);
  }
  return describe(url, fields, fallbacks, fields.get('file-type') || fields.get('m'));
}

function readImetaEncryption(fields: ReadonlyMap<string, string>): AttachmentEncryption | undefined {
  const algorithm = fields.get('encryption-algorithm');
  if (!algorithm) return undefined;
  const ox = fields.get('ox')?.toLowerCase();
  return {
    algorithm: algorithm.toLowerCase(),
    key: keyTextToHex(fields.get('decryption-key') ?? ''),
    nonce: keyTextToHex(fields.get('decryption-nonce') ?? ''),
    ...(isHex64(ox) && { ox }),
  };
}

export const isUsableAttachmentEncryption = ({ algorithm, key, nonce }: AttachmentEncryption): boolean =>
  algorithm === 'aes-gcm' && /^[0-9a-f]{64}$/i.test(key) && isHex(nonce);

/** The decryption parameters, without the hash for verification. */
export const pickEncryptionParams = (record: ImetaInfo | undefined): AttachmentEncryption | undefined =>
  record?.encryption && {
    algorithm: record.encryption.algorithm,
    key: record.encryption.key,
    nonce: record.encryption.nonce,
  };

/** The metadata of a profile's picture and banner; undefined when there is none. */
export function profileImageImeta(
  tags: Tags,
  metadata: ProfileImages | undefined,
): { readonly picture?: ImetaInfo; readonly banner?: ImetaInfo } | undefined {
  if (!metadata || !tags.some(isImetaTag)) return undefined;
  const records = parseImetaTags(tags);
  const picture = records.get(metadata.picture ?? '');
  const banner = records.get(metadata.banner ?? '');
  return picture || banner ? { ...(picture && { picture }), ...(banner && { banner }) } : undefined;
}

/**
 * Returns the metadata if it describes this URL. URLs that were sanitised for loading are compared in their normalised
 * form.
 */
export const matchImetaUrl = (url: string, record: ImetaInfo | undefined): ImetaInfo | undefined =>
  record && (record.url === url || sanitizeMediaUrl(record.url) === url) ? record : undefined;

/** The profile picture's URL, unless the picture is encrypted. For places that can't decrypt, such as notifications. */
export function unencryptedPictureUrl(tags: Tags, metadata: ProfileImages | undefined): string | undefined {
  const picture = metadata?.picture;
  return picture && !profileImageImeta(tags, metadata)?.picture?.encryption ? picture : undefined;
}

/** Leaves out pairs without a key or a value. */
export const buildImetaTag = (pairs: readonly (readonly [key: string, value: string | undefined])[]): string[] => [
  'imeta',
  ...pairs.flatMap(([key, value]) => (key && value ? [`${key} ${value}`] : [])),
];

export const imetaTagUrl = (tag: readonly string[]): string | undefined =>
  isImetaTag(tag) ? tag.find((entry) => entry.startsWith('url '))?.slice(4) : undefined;

/** Copies the tags with metadata of a profile's images, for its next edition. */
export function profileImetaTags(metadata: ProfileImages, tags: Tags): string[][] {
  const urls = new Set([metadata.picture, metadata.banner].filter(Boolean));
  return [...urls].flatMap((url) => {
    const tag = tags.find((candidate) => imetaTagUrl(candidate) === url);
    return tag ? [[...tag]] : [];
  });
}

/** Copies all tags except imeta tags and those with these names. */
export const tagsWithoutImeta = (tags: Tags, names: ReadonlySet<string>): string[][] =>
  tags.filter((tag) => !isImetaTag(tag) && !names.has(tag[0] ?? '')).map((tag) => [...tag]);

const isImetaTag = ([name]: readonly string[]): boolean => name === 'imeta';

function describe(
  url: string,
  fields: ReadonlyMap<string, string>,
  fallbacks: readonly string[],
  mime: string | undefined,
): ImetaInfo {
  return {
    url,
    thumbnail: fields.get('thumb') || fields.get('image'),
    mime,
    webxdc: fields.get('webxdc-topic') ?? fields.get('webxdc'),
    dim: fields.get('dim'),
    blurhash: fields.get('blurhash'),
    name: fields.get('name'),
    size: fields.get('size'),
    waveform: fields.get('waveform'),
    duration: fields.get('duration'),
    fallbacks: fallbacks.length > 0 ? fallbacks : undefined,
    encryption: readImetaEncryption(fields),
  };
}

/** Apps write keys in hex, in Base64 or in URL-safe Base64. */
function keyTextToHex(text: string): string {
  const trimmed = text.trim();
  if (isHex(trimmed)) return trimmed.toLowerCase();
  try {
    return bytesToHex(base64ToBytes(trimmed.replace(/-/g, '+').replace(/_/g, '/'))) || text;
  } catch {
    return text; // In neither format: decryption will fail.
  }
}

const isHex = (text: string): boolean => text.length > 0 && text.length % 2 === 0 && /^[0-9a-f]+$/i.test(text);
