'use no memo';

/** Themes and emoji packs, magazines and their issues: their cards are always of one height. Others say a few lines. */
const PLACES: Readonly<Record<number, string>> = {
  36767: 'h-52',
  30030: 'h-52',
  34609: 'h-81 touch:h-84',
  39731: 'h-89 touch:h-92',
};

/** As high as the card of an event will be, as far as its kind tells. */
export const cardPlaceClass = (kind = 0): string => PLACES[kind] ?? 'h-27 touch:h-30';
