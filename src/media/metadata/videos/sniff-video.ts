import { textAt } from '../bytes.ts';

/** Music and audiobooks use the same file format. */
const SOUND_BRAND = /^(?:M4[ABP] |F4[AB] |aax.)$/s;

/** Length of the packets of a transport stream. Camcorders write four more bytes before each. */
const TS_PACKET_BYTES = 188;
const TS_SYNC = 0x47;

/** How much of a file `sniffVideoMime` needs. */
export const FILM_SNIFF_BYTES = 2 * (TS_PACKET_BYTES + 4) + 5;

/** The type of a video, from the first bytes of its file. Images can begin like an MP4, so check for those first. */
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
