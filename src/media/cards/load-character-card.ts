// The character cards of images in messages. Each image is fetched only once for its card, however often it is shown.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { cachedAttachmentUrl } from '#src/core/media/attachment-urls.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { fetchFile, type StoredFile } from '../files/fetch-file.ts';
import { readCharacterCard } from './character-card.ts';
import type { CharacterCard } from './parse-character-card.ts';

const MAX_CARDS = 32;
const MAX_PICTURE_BYTES = 48 * 2 ** 20;

/** By the image's URL and decryption key. */
const cards = new BoundedMap<string, Promise<CharacterCard | undefined>>(MAX_CARDS);
/** The cards that exist, so that messages can reserve space for them when they are shown again. */
const found = new BoundedMap<string, CharacterCard>(MAX_CARDS);

const keyOf = (url: string, encryption: StoredFile['encryption']): string =>
  [url, encryption?.key, encryption?.nonce].join('\n');

export const knownCharacterCard = (url: string, encryption: StoredFile['encryption']): CharacterCard | undefined =>
  found.get(keyOf(url, encryption));

/** Resolves to undefined if there is none. If the image can't be fetched, the next call tries again. */
export function loadCharacterCard(url: string, picture: StoredFile): Promise<CharacterCard | undefined> {
  const { encryption, sources } = picture;
  if (sources.length === 0) return Promise.resolve(undefined);
  const key = keyOf(url, encryption);
  return cards.recall(key, async () => {
    if (cards.size === 0) registerExitReset('character cards', forgetCards);
    try {
      const card = await readCard(url, picture);
      if (card) found.set(key, card);
      return card;
    } catch {
      cards.delete(key);
      return undefined;
    }
  });
}

function forgetCards(): void {
  cards.clear();
  found.clear();
}

async function readCard(url: string, picture: StoredFile): Promise<CharacterCard | undefined> {
  const opened = cachedAttachmentUrl(url, picture.encryption);
  const bytes = opened
    ? new Uint8Array(await (await fetch(opened)).arrayBuffer())
    : await fetchFile(picture, { maxBytes: MAX_PICTURE_BYTES });
  return readCharacterCard(bytes);
}
