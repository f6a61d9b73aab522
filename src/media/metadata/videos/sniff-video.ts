import { textAt } from '../bytes.ts';

/** Sound and books for the ear come in the same boxes. */
const SOUND_BRAND = /^(?:M4[ABP] |F4[AB] |aax.)$/s;

/** Transport streams come in packets of this length, those of camcorders with four more bytes before each. */
const TS_PACKET_BYTES = 188;
const TS_SYNC = 0x47;

/** How much of a file tells that it is a film. */
export const FILM_SNIFF_BYTES = 2 * (TS_PACKET_BYTES + 4) + 5;

/** The type of a film by the first bytes of its file. Pictures can begin like an MP4, so look for these before. */
export function sniffVideoMime(head: Uint8Array): string | undefined {
  const start = textAt(head, 0, 4);
  if (start === 'RIFF' && textAt(head, 8, 4) === 'AVI ') return 'video/x-msvideo';
  if (start === '\x1a\x45\xdf\xa3') return 'video/x-matroska';
  if (start === '\0\0\x01\xba') return 'video/mpeg';
  if (start === 'FLV\x01') return 'video/x-flv';
  if (isTransportStream(head, 0, TS_PACKET_BYTES) || isTransportStream(head, 4, TS_PACKET_BYTES + 4))
    return 'video/mp2t';
  const brand = textAt(head, 8, 4);
  if (textAt(head, 4, 4) !== 'ftyp' || SOUND_BRAND.test(brand)) return undefined;
  return brand === 'qt  ' ? 'video/quicktime' : 'video/mp4';
}

const isTransportStream = (head: Uint8Array, start: number, step: number): boolean =>
  [0, 1, 2].every((packet) => head[start + packet * step] === TS_SYNC);
