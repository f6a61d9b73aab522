// The paths of the product's mark in a 128×128 view box: a hull, a chevron below it, and its wake.

export const MARK_SAIL_PATH = 'M64 10 94 80 64 70 34 80Z';
export const MARK_CHEVRON_PATH = 'M64 78 84 85V93L64 86 44 93V85Z';
/** Rounded bars, each shorter than the previous one. */
export const MARK_WAKE_PATHS = [
  'M33.5 103h61a1.5 1.5 0 0 1 0 3h-61a1.5 1.5 0 0 1 0-3Z',
  'M44.5 111h39a1.5 1.5 0 0 1 0 3h-39a1.5 1.5 0 0 1 0-3Z',
  'M55.5 119h17a1.5 1.5 0 0 1 0 3h-17a1.5 1.5 0 0 1 0-3Z',
] as const;

export const CREST_PATH = 'M64 24 108 100H20ZM64 56 46.5 86.5h35Z';
export const KEY_BOW_PATH = 'M64 8 86 30 64 52 42 30ZM64 20 54 30 64 40 74 30Z';
export const KEY_SHAFT_PATH = 'M60 50h8v17h13v7H68v6h9v7h-9v8h-8Z';
