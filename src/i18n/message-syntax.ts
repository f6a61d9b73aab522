/** Texts without these characters mean just what they say; only the others have to be parsed. */
export const HAS_SYNTAX = /['{<]/;
