import { textAt } from '../bytes.ts';

/** Sound and books for the ear come in the same boxes. */
const SOUND_BRAND = /^(?:M4[ABP] |F4[AB] |aax.)$/s;

/** The type of an MP4 or MOV film by the first bytes of its file. Pictures can begin alike, so look for these before. */
export function sniffVideoMime(head: Uint8Array): string | undefined {
  const brand = textAt(head, 8, 4);
  if (textAt(head, 4, 4) !== 'ftyp' || SOUND_BRAND.test(brand)) return undefined;
  return brand === 'qt  ' ? 'video/quicktime' : 'video/mp4';
}
