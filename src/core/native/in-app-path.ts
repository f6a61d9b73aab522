/** A path of this program, which no reading of the text can turn into another host's address. */
export const isInAppPath = (text: unknown): text is string => typeof text === 'string' && /^\/(?![/\\])/.test(text);
