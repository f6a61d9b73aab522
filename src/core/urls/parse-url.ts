/** An absolute address, or nothing when the text is none. (`URL.parse` is too young for some browsers we support.) */
export function parseUrl(text: string): URL | undefined {
  try {
    return new URL(text);
  } catch {
    return undefined;
  }
}
