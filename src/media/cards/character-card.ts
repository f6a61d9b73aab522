// Character cards are embedded in PNG images.
import { base64ToBytes } from '#src/core/base64.ts';
import { type Bytes, textAt } from '../metadata/bytes.ts';
import { listPngChunks, type PngChunk } from '../metadata/pictures/png-chunks.ts';
import { stripPngMetadata } from '../metadata/pictures/png-metadata.ts';
import { type CharacterCard, parseCharacterCardJson } from './parse-character-card.ts';

const NEWEST_CARD = 'ccv3';
const CHARACTER_CARD_KEYWORDS: readonly (string | undefined)[] = ['chara', NEWEST_CARD];
/** Further data of a card, which only other apps read. */
const CARD_EXTENSION_PREFIX = 'chara_ext-';

/** The longest keyword of the format, with the zero byte after it. */
const PNG_KEYWORD_SCAN = 80;
/** Limits the work for cards of strangers. */
const MAX_CARD_CHUNK_BYTES = 4 * 2 ** 20;

/** Reads the card of a PNG, even if the file is truncated after it. */
export function readCharacterCard(
  bytes: Uint8Array,
  { maxChunkBytes = MAX_CARD_CHUNK_BYTES } = {},
): CharacterCard | undefined {
  let card: CharacterCard | undefined;
  for (const chunk of listPngChunks(bytes)?.chunks ?? []) {
    const keyword = pngTextKeyword(bytes, chunk);
    if (!CHARACTER_CARD_KEYWORDS.includes(keyword) || chunk.dataEnd - chunk.dataStart > maxChunkBytes) continue;
    if (card && keyword !== NEWEST_CARD) continue;
    const found = openCard(bytes.subarray(chunk.dataStart + keyword!.length + 1, chunk.dataEnd));
    if (found && keyword === NEWEST_CARD) return found;
    card ??= found;
  }
  return card;
}

/** Removes all metadata except the card. */
export const stripPngMetadataKeepCard = (bytes: Uint8Array): Bytes | undefined =>
  stripPngMetadata(bytes, (chunk) => {
    const keyword = pngTextKeyword(bytes, chunk);
    return CHARACTER_CARD_KEYWORDS.includes(keyword) || keyword?.startsWith(CARD_EXTENSION_PREFIX) === true;
  });

/** The keyword of a text chunk. Undefined for other chunks. */
function pngTextKeyword(bytes: Uint8Array, { type, dataStart, dataEnd }: PngChunk): string | undefined {
  if (type !== 'tEXt') return undefined;
  const length = bytes.subarray(dataStart, Math.min(dataEnd, dataStart + PNG_KEYWORD_SCAN)).indexOf(0);
  return length > 0 ? textAt(bytes, dataStart, length) : undefined;
}

function openCard(base64: Uint8Array): CharacterCard | undefined {
  try {
    const json = new TextDecoder().decode(base64ToBytes(new TextDecoder().decode(base64)));
    return parseCharacterCardJson(JSON.parse(json));
  } catch {
    return undefined; // Anyone can store anything under these keywords.
  }
}
