import { useContext, type ComponentType } from 'react';
import { useUserBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import {
  CALENDAR_DATE_KIND,
  CALENDAR_TIME_KIND,
  ONCHAIN_ZAP_KIND,
  POLL_KIND,
  REACTION_KIND,
  ZAP_RECEIPT_KIND,
} from '#src/core/nostr/kinds.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ProfilePreviewCard } from '#src/shell/ui/people/profile-preview-card.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { BannedUserTombstone, HiddenTombstone } from '#src/chat/timeline/message/tombstones.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { ShortAge } from '#src/chat/timeline/message/row/short-age.tsx';
import { withPlainTexts } from '#src/chat/render/text/direction-overrides.ts';
import { DeckCard } from '../cards/kinds/deck-card.tsx';
import { MagazineCover } from '../cards/kinds/magazine-cover.tsx';
import { MAGAZINE_ISSUE_KIND, MAGAZINE_KIND } from '../cards/kinds/publication.ts';
import { parseRepositoryAnnouncement, REPOSITORY_KIND, repositoryWebUrl } from '../cards/kinds/repository.ts';
import { TreasureCard } from '../cards/kinds/treasure-card.tsx';
import { eventCopyUri } from './event-copy-uri.ts';
import { eventKindLabel } from './event-kinds.ts';
import {
  CalendarPreview,
  HighlightCard,
  KindSummaryCard,
  MediaEventCard,
  NoteBody,
  PollPreview,
  ReactionBody,
  RepositoryPreview,
  ZapEventCard,
} from './kind-cards.tsx';
import { CopyEventIdButton, QuoteFrame } from './quote-frame.tsx';
import { isSharedEvent, SharedEvent } from './shared-event.tsx';
import { ViewOnHostLink } from './view-on-host-link.tsx';

export interface EmbeddedNoteCardProps {
  readonly event: Rumor;
  /** The web page where the sender saw the event. */
  readonly sourceUrl?: string | undefined;
}

/** The card of an event that a message refers to. */
export function EmbeddedNoteCard({ event, sourceUrl }: EmbeddedNoteCardProps) {
  const isBlocked = useUserBlockedPredicate();
  const { mutedPubkeys } = useContext(MuteListContext);
  if (isBlocked(event.pubkey) || mutedPubkeys.has(event.pubkey)) {
    return <QuoteFrame>{isBlocked(event.pubkey) ? <BannedUserTombstone /> : <HiddenTombstone />}</QuoteFrame>;
  }
  const shown = withPlainTexts(event);
  return isSharedEvent(shown) ? <SharedEvent event={shown} /> : <QuotedEventCard event={shown} sourceUrl={sourceUrl} />;
}

const FilmEventCard = ({ event }: { readonly event: Rumor }) => <MediaEventCard event={event} only="first" />;

const BODIES: Readonly<Record<number, ComponentType<{ readonly event: Rumor }>>> = {
  [REACTION_KIND]: ReactionBody,
  [POLL_KIND]: PollPreview,
  [CALENDAR_DATE_KIND]: CalendarPreview,
  [CALENDAR_TIME_KIND]: CalendarPreview,
  [ZAP_RECEIPT_KIND]: ZapEventCard,
  [ONCHAIN_ZAP_KIND]: ZapEventCard,
  20: MediaEventCard,
  21: FilmEventCard,
  22: FilmEventCard,
  34236: FilmEventCard,
  9802: HighlightCard,
  [REPOSITORY_KIND]: RepositoryPreview,
  [MAGAZINE_KIND]: MagazineCover,
  [MAGAZINE_ISSUE_KIND]: MagazineCover,
  37381: DeckCard,
  37516: TreasureCard,
};

function QuotedEventCard({ event, sourceUrl }: EmbeddedNoteCardProps) {
  const { formatMessage } = useAppIntl();
  const { kind, pubkey, created_at: createdAt } = event;
  const label = eventKindLabel(kind)?.label;
  const Body = BODIES[kind] ?? (label ? KindSummaryCard : NoteBody);
  const copyUri = eventCopyUri(event);
  const repository = parseRepositoryAnnouncement(event);
  return (
    <QuoteFrame>
      <div className="mb-1.5 flex items-center gap-1.5 text-sm">
        <ProfilePreviewCard pubkey={pubkey}>
          <button type="button" className="flex min-w-0 items-center gap-1.5 hover:underline touch:min-h-8">
            <PersonAvatar pubkey={pubkey} className="size-5 text-2xs" />
            <span className="name truncate">
              <UserName pubkey={pubkey} />
            </span>
          </button>
        </ProfilePreviewCard>
        {label && <Pill className="flex-none">{formatMessage(label)}</Pill>}
        <span className="num flex-none text-xs text-muted-foreground">
          · <ShortAge since={createdAt} />
        </span>
        {copyUri && (
          <span className="-my-2 -me-2 ms-auto flex-none">
            <CopyEventIdButton uri={copyUri} />
          </span>
        )}
      </div>
      <Body event={event} />
      <ViewOnHostLink url={sourceUrl ?? (repository && repositoryWebUrl(repository))} />
    </QuoteFrame>
  );
}
