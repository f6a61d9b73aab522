// "/me waves" is sent as an ordinary message with an invisible marker, so that other apps still show its text.

/** A zero-width space and the command. */
export const ME_ACTION_PREFIX = '\u200b/me ';

interface WrittenText {
  readonly content: string;
}

export const isMeAction = ({ content }: WrittenText): boolean => content.startsWith(ME_ACTION_PREFIX);

export const meActionText = ({ content }: WrittenText): string => content.slice(ME_ACTION_PREFIX.length);
