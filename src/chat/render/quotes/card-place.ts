'use no memo';

/** Cards with a fixed height: themes and emoji packs, magazines and their issues. Others have a few lines of text. */
const PLACES: Readonly<Record<number, string>> = {
  36767: 'h-52',
  30030: 'h-52',
  34609: 'h-81 touch:h-84',
  39731: 'h-89 touch:h-92',
};

/** The expected height of an event's card, judging by its kind. */
export const cardPlaceClass = (kind = 0): string => PLACES[kind] ?? 'h-27 touch:h-30';
