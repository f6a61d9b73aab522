/** A path within this app that can't be interpreted as a URL of another host. */
export const isInAppPath = (text: unknown): text is string => typeof text === 'string' && /^\/(?![/\\])/.test(text);
