import { currentLocale } from '#src/i18n/translate.ts';
import { parseUrl } from '../urls/parse-url.ts';
import { mimeExtension } from './file-types.ts';

const MAX_NAME_LENGTH = 200;
const UNITS = ['B', 'KB', 'MB', 'GB', 'TB'] as const;

/** A name that is valid on any file system and can't leave the folder it is saved to. */
export function sanitizeFileName(name: string): string {
  const safe = name
    // eslint-disable-next-line no-control-regex -- these are what has to go
    .replace(/[\u0000-\u001f\u007f]/g, '')
    .replace(/[/\\]/g, '_')
    .replace(/^\.+/, '')
    .trim()
    .slice(0, MAX_NAME_LENGTH);
  return safe || 'download';
}

export function downloadFileName(url: string, mime: string): string {
  const segment = parseUrl(url)?.pathname.split('/').findLast(Boolean) ?? '';
  const name = sanitizeFileName(decode(segment));
  const extension = mimeExtension(mime);
  // Media servers name every encrypted file like this.
  if (extension && /\.bin$/i.test(name)) return name.slice(0, -'.bin'.length) + extension;
  return /\.[a-z0-9]{2,4}$/i.test(name) ? name : name + extension;
}

/** Such as "1.5 KB". Empty when the size is unknown. */
export function formatByteSize(bytes: number | undefined): string {
  if (!bytes || !Number.isFinite(bytes) || bytes < 0) return '';
  let [value, unit] = [bytes, 0];
  while (value >= 1024 && unit < UNITS.length - 1) {
    value /= 1024;
    unit++;
  }
  const digits = unit > 0 && value < 10 ? 1 : 0;
  const number = value.toLocaleString(currentLocale(), {
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
    useGrouping: false,
  });
  return `${number} ${UNITS[unit]}`;
}

function decode(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    return '';
  }
}
