// Where web addresses stand in a text. Both searches start from a slash and look back, since nearly every character
// could begin an address and a search forward from each would be slow.

/** Up to ten labels and what looks like a public suffix. */
const BARE_HOST = String.raw`(?:[a-z0-9_-]{1,63}\.){1,10}[a-z]{2,24}`;
const ADDRESS_FOLLOWS = String.raw`(?=[^\s<>|"])`;

/** What follows the end of an address in a text. */
export const ADDRESS_END = /[\s<>|"]/g;

/** The slashes behind a scheme (its capture 1) or a bare host (capture 2). */
export const addressSlashes = (scheme: string): RegExp =>
  new RegExp(String.raw`(?:\/\/(?<=(${scheme}):\/\/)|\/(?<=(${BARE_HOST})\/))${ADDRESS_FOLLOWS}`, 'gi');
