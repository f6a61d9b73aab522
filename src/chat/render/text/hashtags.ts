/** A hashtag may hold hyphens but doesn't end with one. */
export const HASHTAG_PATTERN = /#[\p{L}\p{N}_](?:[\p{L}\p{N}_-]*[\p{L}\p{N}_])?/gu;

/** The tags of a text in lower case, each as often as it stands there. */
export const extractHashtags = (text: string): string[] =>
  (text.match(HASHTAG_PATTERN) ?? []).map((tag) => tag.slice(1).toLowerCase());
