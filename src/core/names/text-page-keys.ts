// Keys of the device database's key-value store that only searches need.

/** What a search needs of the messages of a span of time, in seconds. */
export const textPageKey = (
  communityId: string,
  { length, since }: { readonly since: number; readonly length: number },
) => `t2texts:${communityId}:${length}:${since}`;
/** How many events a community had when all these pages were written. */
export const preparedTextsKey = (communityId: string) => `t2texts:${communityId}`;
