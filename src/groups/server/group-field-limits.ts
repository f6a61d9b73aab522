/** The maximal length of a channel's name. */
export const MAX_NAME = 64;
export const MAX_TOPIC = 300;
