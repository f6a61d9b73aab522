// Finds web addresses in a text. The patterns start at a slash and look back: nearly every character could begin an
// address, so searching forward from each would be slow.

/** Up to ten labels and something that looks like a public suffix. */
const BARE_HOST = String.raw`(?:[a-z0-9_-]{1,63}\.){1,10}[a-z]{2,24}`;
const ADDRESS_FOLLOWS = String.raw`(?=[^\s<>|"])`;

/** Characters that end an address in a text. */
export const ADDRESS_END = /[\s<>|"]/g;

/** Matches the slashes after a scheme (capture 1) or a bare host (capture 2). */
export const addressSlashes = (scheme: string): RegExp =>
  new RegExp(String.raw`(?:\/\/(?<=(${scheme}):\/\/)|\/(?<=(${BARE_HOST})\/))${ADDRESS_FOLLOWS}`, 'gi');
