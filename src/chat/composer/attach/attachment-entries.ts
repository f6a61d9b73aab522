import { mimeExtension } from '#src/core/media/file-types.ts';
import { parseImetaTags } from '#src/core/profiles/imeta.ts';
import type { Attachment, AttachmentEntries } from './types.ts';

export const ALT_TEXT_MAX_CHARS = 1_000;

export const entryOf = (entries: AttachmentEntries, name: string): string | undefined =>
  entries.find(([key]) => key === name)?.[1];

export const withEntry = (entries: AttachmentEntries, name: string, value: string | undefined): AttachmentEntries => {
  const others = entries.filter(([key]) => key !== name);
  if (!value) return others;
  const at = entries.findIndex(([key]) => key === name);
  return at < 0 ? [...others, [name, value]] : others.toSpliced(at, 0, [name, value]);
};

/** If the same file is attached again, it keeps its description and spoiler mark. */
export function mergeAttachmentEntries(
  previous: AttachmentEntries | undefined,
  next: AttachmentEntries,
): AttachmentEntries {
  const kept = ['alt', 'content-warning'].filter((name) => entryOf(next, name) === undefined);
  return [...next, ...(previous ?? []).filter(([name]) => kept.includes(name))];
}

export interface AttachmentChange {
  readonly alt?: string;
  readonly spoiler?: boolean;
}

export function changeEntries(entries: AttachmentEntries, { alt, spoiler }: AttachmentChange): AttachmentEntries {
  const described =
    alt === undefined
      ? entries
      : withEntry(entries, 'alt', alt.replace(/\s+/g, ' ').trim().slice(0, ALT_TEXT_MAX_CHARS));
  return spoiler === undefined ? described : withEntry(described, 'content-warning', spoiler ? 'spoiler' : undefined);
}

/** Includes the key of an encrypted file, which only the message's readers receive. */
export function imetaTagOf({ entries, encryption }: Attachment): string[] {
  const pairs = entries.map(([name, value]) => `${name} ${value}`);
  if (!encryption) return ['imeta', ...pairs];
  const { algorithm, key, nonce, ox } = encryption;
  return [
    'imeta',
    ...pairs,
    `encryption-algorithm ${algorithm}`,
    `decryption-key ${key}`,
    `decryption-nonce ${nonce}`,
    ...(ox ? [`ox ${ox}`] : []),
  ];
}

const KEY_ENTRIES = ['encryption-algorithm', 'decryption-key', 'decryption-nonce', 'ox'];

/** The file that an `imeta` tag describes, for sending it again. `undefined` for other tags. */
export function attachmentOfTag(tag: readonly string[]): Attachment | undefined {
  const [file] = parseImetaTags([tag]).values();
  if (!file) return undefined;
  const { encryption, mime = '', name, url } = file;
  const entries = tag.slice(1).map((entry): [string, string] => {
    const [key = ''] = entry.split(' ', 1);
    return [key, entry.slice(key.length + 1)];
  });
  const described = entries.filter(([key]) => key !== 'url' && !(encryption && KEY_ENTRIES.includes(key)));
  return {
    url,
    entries: [['url', url], ...described],
    encryption,
    label: name || attachmentLabelFromUrl(url, mime),
  };
}

/** The file name in a URL, or the kind of file if the media server uses hashes as names. */
export function attachmentLabelFromUrl(url: string, mime: string): string {
  const name =
    url
      .replace(/[?#].*$/s, '')
      .split('/')
      .at(-1) ?? '';
  if (name && !/^[0-9a-f]{64}(?:\.|$)/i.test(name)) {
    try {
      return decodeURIComponent(name);
    } catch {
      return name;
    }
  }
  return (/^(?:image|video|audio)(?=\/)/.exec(mime)?.[0] ?? 'file') + mimeExtension(mime);
}
