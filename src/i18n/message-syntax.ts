/** Texts without these characters needn't be parsed. */
export const HAS_SYNTAX = /['{<]/;
