import { parseUrl } from '#src/core/urls/parse-url.ts';
import { parseNostrId } from '#src/core/nostr/nostr-id.ts';

/** Who gives a membership away with this link, on whatever web address the app runs. */
export function parseSovraGiftUrl(text: string): string | undefined {
  if (!text.includes('/gift/')) return undefined;
  const url = parseUrl(text.trim());
  const giver = /^\/gift\/([^/]+)\/?$/.exec(url?.pathname ?? '')?.[1];
  const id = giver && /^https?:$/.test(url?.protocol ?? '') ? parseNostrId(giver) : undefined;
  return id?.kind === 'profile' ? id.pubkey : undefined;
}
