/** Characters in the name of a channel. */
export const MAX_NAME = 64;
export const MAX_TOPIC = 300;
