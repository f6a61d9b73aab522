/** A path such as `c/:communityId/:channelId`: words, and parameters after a colon. */
export interface Route {
  readonly path: string;
}

export interface RouteMatch<Of> {
  readonly route: Of;
  readonly params: Readonly<Record<string, string>>;
}

/** The route that an address leads to. Where several fit, the one with the most words does, then the first. */
export function matchRoute<Of extends Route>(routes: readonly Of[], pathname: string): RouteMatch<Of> | undefined {
  const parts = partsOf(pathname);
  let best: RouteMatch<Of> | undefined;
  let bestWords = -1;
  for (const route of routes) {
    const names = partsOf(route.path);
    if (names.length !== parts.length) continue;
    const isWord = (name: string) => !name.startsWith(':');
    if (!names.every((name, at) => (isWord(name) ? name.toLowerCase() === parts[at]?.toLowerCase() : parts[at])))
      continue;
    const words = names.filter(isWord).length;
    if (words <= bestWords) continue;
    const params = names.flatMap((name, at) => (isWord(name) ? [] : [[name.slice(1), decode(parts[at] ?? '')]]));
    best = { route, params: Object.fromEntries(params) as Record<string, string> };
    bestWords = words;
  }
  return best;
}

const partsOf = (path: string): string[] => path.replace(/^\/|\/+$/g, '').split('/');

function decode(part: string): string {
  try {
    return decodeURIComponent(part);
  } catch {
    return part; // Somebody typed a "%" that encodes nothing.
  }
}
