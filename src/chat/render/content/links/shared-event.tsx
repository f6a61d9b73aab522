import { EMOJI_PACK_KIND } from '#src/accounts/lists/emoji/emoji-pack.ts';
import { useQuotedEvent } from '#src/chat/composer/preview/use-quoted-event.ts';
import type { AddressCoordinate } from '#src/core/nostr/nip19.ts';
import { EmojiPackCard } from '#src/personal/emoji/packs/emoji-pack-card.tsx';
import { ThemeCard } from '#src/personal/themes/theme-card.tsx';
import { Skeleton } from '#src/shell/ui/skeleton.tsx';
import { ShortEventLink } from './short-event-link.tsx';

export interface SharedEventProps {
  readonly addr: AddressCoordinate;
  /** Its NIP-19 text. */
  readonly naddr: string;
  readonly url?: string | undefined;
}

/** A theme or an emoji pack that a message names. */
export function SharedEvent({ addr, naddr, url }: SharedEventProps) {
  const { data: event, isLoading } = useQuotedEvent({ type: 'naddr', value: naddr, index: 0, ...addr });
  if (isLoading) return <Skeleton className="size-full rounded-lg" />;
  if (!event) return <ShortEventLink id={naddr} url={url} />;
  return addr.kind === EMOJI_PACK_KIND ? <EmojiPackCard event={event} /> : <ThemeCard event={event} />;
}
