// The card entries of a deck event.
import { SERVICES } from '../../link-cards/services.ts';

export interface DeckCardEntry {
  readonly name: string;
  readonly quantity: number;
  /** Empty if the edition isn't specified. */
  readonly setId: string;
  readonly artId: string;
  readonly foil: boolean;
}

/** `undefined` for an entry without a name or with a quantity below one. */
export function parseDeckCardTag([, name, count, setId = '', artId = '', , foil]: readonly string[]):
  | DeckCardEntry
  | undefined {
  const quantity = Number.parseInt(count ?? '', 10);
  if (!name || !(quantity >= 1)) return undefined;
  return { name, quantity, setId, artId, foil: foil === 'foil' || foil === 'true' };
}

/** The image of a specific edition if known, otherwise that of the default edition for this name. */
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
