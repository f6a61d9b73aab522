// Colour profiles (ICC.1). A picture needs their numbers to look right, but they also name the device, its serial
// number and the day it was calibrated.
import { type Bytes, textAt, textBytes, viewOf } from '../bytes.ts';

const HEADER_BYTES = 128;
const ENTRY_BYTES = 12;
/** Real profiles have about twenty. */
const MAX_TAGS = 64;

/** Size, version, class and colour spaces; signature; flags; intent and white point. Not: dates, makers, models, id. */
const KEPT_HEADER = [
  [0, 4],
  [8, 24],
  [36, 40],
  [44, 48],
  [64, 80],
] as const;

const NUMBERS = new Set(['XYZ ', 'curv', 'para', 'sf32', 'mft1', 'mft2', 'mAB ', 'mBA ', 'cicp']);

/** Every profile must have a name and a notice of rights, so these two stay, without their text. */
const EMPTIED_TAGS = new Set(['desc', 'cprt']);
const EMPTY_TEXTS: Readonly<Record<string, Bytes>> = {
  text: textBytes('text'),
  desc: textBytes('desc'),
  // No texts, in records of twelve bytes.
  mluc: textBytes('mluc\0\0\0\0\0\0\0\0\0\0\0\x0c'),
};

/** The profile with nothing but what colours need, as long as before. Nothing when it is none. */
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
