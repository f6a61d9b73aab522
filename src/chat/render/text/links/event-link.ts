import { parseNostrId, type NostrId } from '#src/core/nostr/nostr-id.ts';

const EVENT_PATH = /\/((?:nevent|naddr|note)1[02-9ac-hj-np-z]{10,})\/?(?=[?#]|$)/i;

/** The event that a link to any web client shows. */
export function parseEventLink(url: string): Exclude<NostrId, { kind: 'profile' }> | undefined {
  const id = parseNostrId(EVENT_PATH.exec(url)?.[1] ?? '');
  return id?.kind === 'profile' ? undefined : id;
}
