/** A hashtag may contain hyphens but doesn't end with one. */
export const HASHTAG_PATTERN = /#[\p{L}\p{N}_](?:[\p{L}\p{N}_-]*[\p{L}\p{N}_])?/gu;

/** All hashtags of a text in lower case, including duplicates. */
export const extractHashtags = (text: string): string[] =>
  (text.match(HASHTAG_PATTERN) ?? []).map((tag) => tag.slice(1).toLowerCase());
