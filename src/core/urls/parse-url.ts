/** Parses an absolute URL; undefined when it is invalid. (`URL.parse` is too new for some supported browsers.) */
export function parseUrl(text: string): URL | undefined {
  try {
    return new URL(text);
  } catch {
    return undefined;
  }
}

/** The fragment is only for the reader's browser and often contains a key, so no service may get it. */
export const withoutFragment = (address: string): string => address.replace(/#.*/s, '');
