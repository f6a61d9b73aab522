// Keys of the device database's key-value store that only the search needs.

/** What the search needs of the messages in a time span, in seconds. */
export const textPageKey = (
  communityId: string,
  { length, since }: { readonly since: number; readonly length: number },
) => `t2texts:${communityId}:${length}:${since}`;
/** How many events a community had when all these pages were written. */
export const preparedTextsKey = (communityId: string) => `t2texts:${communityId}`;
