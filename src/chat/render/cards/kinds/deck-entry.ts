// The lines of a deck of playing cards, as its event lists them.
import { SERVICES } from '../../link-cards/services.ts';

export interface DeckCardEntry {
  readonly name: string;
  readonly quantity: number;
  /** Empty for cards of no certain edition. */
  readonly setId: string;
  readonly artId: string;
  readonly foil: boolean;
}

/** Nothing for a line without a name, or of less than one card. */
export function parseDeckCardTag([, name, count, setId = '', artId = '', , foil]: readonly string[]):
  | DeckCardEntry
  | undefined {
  const quantity = Number.parseInt(count ?? '', 10);
  if (!name || !(quantity >= 1)) return undefined;
  return { name, quantity, setId, artId, foil: foil === 'foil' || foil === 'true' };
}

/** A card of a certain edition where that is known, else the one that people know by this name. */
export function scryfallCardImageUrl(
  { setId, artId, name = '' }: Partial<Pick<DeckCardEntry, 'setId' | 'artId' | 'name'>>,
  version: 'normal' | 'large' = 'normal',
): string {
  const form = `format=image&version=${version}`;
  const cards = `${SERVICES.scryfall.api}/cards`;
  if (setId && artId) {
    return `${cards}/${encodeURIComponent(setId.toLowerCase())}/${encodeURIComponent(artId)}?${form}`;
  }
  return `${cards}/named?exact=${encodeURIComponent(name)}&${form}`;
}
