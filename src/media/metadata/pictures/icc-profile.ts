// Colour profiles (ICC.1). An image needs their numbers for correct colours. But they also contain the device's name,
// its serial number and the date of its calibration.
import { type Bytes, textAt, textBytes, viewOf } from '../bytes.ts';

const HEADER_BYTES = 128;
const ENTRY_BYTES = 12;
/** Real profiles have about twenty tags. */
const MAX_TAGS = 64;

/**
 * Size, version, class and colour spaces; signature; flags; intent and white point. Leaves out dates, manufacturers,
 * models and ids.
 */
const KEPT_HEADER = [
  [0, 4],
  [8, 24],
  [36, 40],
  [44, 48],
  [64, 80],
] as const;

const NUMBERS = new Set(['XYZ ', 'curv', 'para', 'sf32', 'mft1', 'mft2', 'mAB ', 'mBA ', 'cicp']);

/** Every profile must have a name and a copyright notice. Both stay, but without their text. */
const EMPTIED_TAGS = new Set(['desc', 'cprt']);
const EMPTY_TEXTS: Readonly<Record<string, Bytes>> = {
  text: textBytes('text'),
  desc: textBytes('desc'),
  // No texts, in records of twelve bytes.
  mluc: textBytes('mluc\0\0\0\0\0\0\0\0\0\0\0\x0c'),
};

/** Keeps only what colours need. The length stays the same. Undefined if it isn't a valid profile. */
export function cleanIccProfile(profile: Uint8Array): Bytes | undefined {
  if (profile.length < HEADER_BYTES + 4 || textAt(profile, 36, 4) !== 'acsp') return undefined;
  const view = viewOf(profile);
  const tagCount = view.getUint32(HEADER_BYTES);
  const firstEntry = HEADER_BYTES + 4;
  const tableEnd = firstEntry + tagCount * ENTRY_BYTES;
  if (tagCount > MAX_TAGS || tableEnd > profile.length) return undefined;

  const clean = new Uint8Array(profile.length);
  for (const [start, end] of KEPT_HEADER) clean.set(profile.subarray(start, end), start);
  let kept = 0;
  for (let entry = firstEntry; entry < tableEnd; entry += ENTRY_BYTES) {
    const start = view.getUint32(entry + 4);
    const end = start + view.getUint32(entry + 8);
    if (start < firstEntry || end > profile.length) return undefined;
    const content = cleanTag(textAt(profile, entry, 4), profile.subarray(start, end));
    if (!content) continue;
    clean.set(profile.subarray(entry, entry + ENTRY_BYTES), firstEntry + kept * ENTRY_BYTES);
    clean.set(content, start);
    kept++;
  }
  viewOf(clean).setUint32(HEADER_BYTES, kept);
  return clean;
}

function cleanTag(name: string, content: Uint8Array): Uint8Array | undefined {
  const type = textAt(content, 0, 4);
  if (NUMBERS.has(type)) return content;
  const empty = EMPTIED_TAGS.has(name) && Object.hasOwn(EMPTY_TEXTS, type) ? EMPTY_TEXTS[type] : undefined;
  return empty && empty.length <= content.length ? empty : undefined;
}
