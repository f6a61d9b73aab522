/** An absolute address, or nothing when the text is none. (`URL.parse` is too young for some browsers we support.) */
export function parseUrl(text: string): URL | undefined {
  try {
    return new URL(text);
  } catch {
    return undefined;
  }
}

/** What stands behind "#" is for the reader's browser alone, and often a key: no service may be sent it. */
export const withoutFragment = (address: string): string => address.replace(/#.*/s, '');
