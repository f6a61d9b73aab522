import { PUBLIC_WEB_ORIGIN, shareWebOrigin } from '#src/core/config/web-origin.ts';
import { isInAppPath } from '#src/core/native/in-app-path.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { parseRoutePath, type AppRoute } from '#src/shell/routes/route-path.ts';
import { decodeSegment } from './decode-segment.ts';
import { parseNostrId } from '#src/core/nostr/nostr-id.ts';

export type SelfLink =
  /** `path` includes the query and the fragment. */
  | { readonly kind: 'chat'; readonly route: AppRoute; readonly path: string }
  | { readonly kind: 'profile'; readonly pubkey: string };

const publicOrigin = parseUrl(PUBLIC_WEB_ORIGIN)?.origin;

/** The target of a link to this app; `undefined` for all other links. */
export function parseSelfLink(text: string): SelfLink | undefined {
  const url = parseUrl(text);
  if (!url || !/^https?:$/.test(url.protocol)) return undefined;
  if (url.origin !== publicOrigin && url.origin !== shareWebOrigin()) return undefined;
  const path = url.pathname + url.search + url.hash;
  if (!isInAppPath(path)) return undefined;
  const route = parseRoutePath(url.pathname);
  if (route) return { kind: 'chat', route, path };
  const [person = '', ...more] = url.pathname.split('/').filter(Boolean);
  const id = more.length === 0 ? parseNostrId(decodeSegment(person) ?? '') : undefined;
  return id?.kind === 'profile' ? id : undefined;
}
