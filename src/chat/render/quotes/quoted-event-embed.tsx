import { EMOJI_PACK_KIND } from '#src/accounts/lists/emoji/emoji-pack.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { safeNaddrEncode, safeNeventEncode } from '#src/core/nostr/nip19.ts';
import { holdsRelays } from '#src/core/relay/waiting-guest.ts';
import type { AddressToken, EventToken } from '#src/chat/render/text/types.ts';
import { PlainLink } from '../content/links/plain-link.tsx';
import { addressTarget, cardPlace, rememberCardHeight } from './card-place.ts';
import { relayHoldOf } from '../content/relay-hold.ts';
import type { MediaView } from '../content/token-view.ts';
import { EmbeddedNoteCard } from './embedded-note-card.tsx';
import { EventCardSkeleton, EventElsewhereCard, EventLoadFailedCard } from './quote-frame.tsx';
import { useAddrEvent, useEvent } from './use-event.ts';

interface AskingProps {
  /** Determines whether relays that only the message names wait for the user's approval. */
  readonly media: MediaView;
}

interface NeventEmbedCardProps extends AskingProps, Pick<EventToken, 'eventId' | 'relays' | 'sourceUrl'> {
  readonly authorHint?: string | undefined;
  /** The message's author, because people often quote themselves. */
  readonly fallbackAuthor?: string | undefined;
}

/** A preview of an event that a message refers to by id. */
export function NeventEmbedCard({
  eventId,
  relays,
  authorHint,
  sourceUrl,
  fallbackAuthor,
  media,
}: NeventEmbedCardProps) {
  const found = useEvent(eventId, relays, authorHint, {
    fallbackAuthor,
    discover: true,
    isRelayHeld: relayHoldOf(media),
  });
  const nip19Id = safeNeventEncode({
    id: eventId,
    ...(authorHint && { author: authorHint }),
    ...(relays && { relays }),
  });
  return (
    <FoundEvent
      {...found}
      target={eventId}
      label={eventId}
      nip19Id={nip19Id}
      sourceUrl={sourceUrl}
      onAsk={askOf(media)}
    />
  );
}

/** A preview of the newest edition of an addressable event. */
export function NaddrEmbedCard({
  addr,
  relays,
  url,
  media,
}: AskingProps & Pick<AddressToken, 'addr' | 'relays' | 'url'>) {
  const found = useAddrEvent(addr, relays, relayHoldOf(media));
  const nip19Id = safeNaddrEncode({ ...addr, ...(relays && { relays }) });
  return (
    <>
      {url && addr.kind !== EMOJI_PACK_KIND && <PlainLink url={url} />}
      <FoundEvent
        {...found}
        target={addressTarget(addr)}
        kind={addr.kind}
        label={nip19Id ?? addr.identifier}
        nip19Id={nip19Id}
        onAsk={askOf(media)}
      />
    </>
  );
}

interface FoundEventProps {
  readonly data: Rumor | null | undefined;
  readonly isLoading: boolean;
  readonly isFetching: boolean;
  readonly refetch: () => unknown;
  /** For the height of its card. */
  readonly target: string;
  /** Known in advance if the link contains it. */
  readonly kind?: number;
  readonly label: string;
  readonly nip19Id: string | undefined;
  readonly sourceUrl?: string | undefined;
  /** Searches the held-back relays. Undefined if there are none. */
  readonly onAsk: (() => void) | undefined;
}

const askOf = (media: MediaView) => (holdsRelays(relayHoldOf(media)) ? media.reveal : undefined);

function FoundEvent({ isLoading, target, kind, ...found }: FoundEventProps) {
  if (isLoading && !found.data) return <EventCardSkeleton {...cardPlace(target, kind)} />;
  return (
    <div ref={rememberCardHeight(target)}>
      <FoundEventCard {...found} />
    </div>
  );
}

type FoundEventCardProps = Omit<FoundEventProps, 'isLoading' | 'target' | 'kind'>;

function FoundEventCard({ data, isFetching, refetch, label, nip19Id, sourceUrl, onAsk }: FoundEventCardProps) {
  if (data) return <EmbeddedNoteCard event={data} sourceUrl={sourceUrl} />;
  if (onAsk) return <EventElsewhereCard onAsk={onAsk} />;
  return <EventLoadFailedCard label={label} nip19Id={nip19Id} retrying={isFetching} onRetry={() => void refetch()} />;
}
