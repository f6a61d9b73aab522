// The content of quoted events that aren't text notes.
import { Zap } from 'lucide-react';
import type { Rumor } from '#src/core/contracts/events.ts';
import { parseImetaTags, type ImetaInfo } from '#src/core/profiles/imeta.ts';
import { sanitizeMediaUrl } from '#src/core/urls/sanitize-url.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { parseCalendarEvent } from '#src/chat/timeline/fold/events/calendar-events.ts';
import type { PollTally, RsvpTally } from '#src/chat/timeline/fold/types.ts';
import { EmojiGlyph } from '#src/chat/timeline/message/reactions/emoji-glyph.tsx';
import { isShortcode, normalizeReactionContent } from '#src/chat/timeline/fold/reactions/reaction-content.ts';
import { formatZapAmount } from '#src/wallet/zaps/format-zap-amount.ts';
import { emojiTagMap } from '#src/personal/emoji/custom-emojis.ts';
import { CalendarEventCard } from '../cards/calendar/calendar-event-card.tsx';
import { RepositoryCard } from '../cards/kinds/repository-card.tsx';
import { parseRepositoryAnnouncement } from '../cards/kinds/repository.ts';
import { PollView } from '../cards/poll-view.tsx';
import { ChatContent } from '../content/chat-content.tsx';
import { AttachedMedia, UNKNOWN_SIZE } from './attached-media.tsx';
import { CollapsibleNoteBody } from './collapsible-note-body.tsx';
import { eventKindLabel } from './event-kinds.ts';
import { PicturePlace, useLoadablePicture } from './event-picture.tsx';
import { ViewOnHostLink } from './view-on-host-link.tsx';
import { readZap } from './zap-event.ts';

interface EventBodyProps {
  readonly event: Rumor;
}

const ZAP_SATS = { id: 'embeddedNote.zapSats', defaultMessage: '{amount} sats' };
const NO_VOTES: PollTally = { counts: new Map(), totalVoters: 0 };
const NO_ANSWERS: RsvpTally = { accepted: [], declined: [], tentative: [] };

const EventTitle = ({ text }: { readonly text: string | undefined }) =>
  text ? <div className="mb-1 line-clamp-2 font-semibold wrap-anywhere">{text}</div> : null;

/** A short text with its attachments and links. */
export const NoteBody = ({ event }: EventBodyProps) => (
  <CollapsibleNoteBody>
    <EventTitle text={tagValue(event.tags, 'title')} />
    <ChatContent event={event} disableNoteEmbeds />
  </CollapsibleNoteBody>
);

export function ReactionBody({ event }: EventBodyProps) {
  const emoji = normalizeReactionContent(event.content);
  const picture = isShortcode(emoji) ? emojiTagMap(event.tags).get(emoji.slice(1, -1)) : undefined;
  const url = useLoadablePicture(event, picture);
  return <EmojiGlyph emojiKey={emoji} url={url} className="inline-block max-h-12 text-[2.5rem]/tight" />;
}

export const PollPreview = ({ event }: EventBodyProps) => (
  <>
    <div className="line-clamp-3 wrap-anywhere">{event.content.trim()}</div>
    <PollView isFramed event={event} tally={NO_VOTES} canVote={false} onVote={async () => {}} />
  </>
);

export function ZapEventCard({ event }: EventBodyProps) {
  const { formatMessage } = useAppIntl();
  const { sats, comment } = readZap(event);
  const label = eventKindLabel(8333)?.label;
  return (
    <>
      <div className="flex items-center gap-1.5 text-base font-semibold">
        <Zap aria-hidden className="size-4 stroke-2" />
        <span className="num">
          {sats > 0 ? formatMessage(ZAP_SATS, { amount: formatZapAmount(sats) }) : label && formatMessage(label)}
        </span>
      </div>
      {comment && <div className="truncate">{comment}</div>}
    </>
  );
}

export function CalendarPreview({ event }: EventBodyProps) {
  const entry = parseCalendarEvent(event);
  if (!entry) return <KindSummaryCard event={event} />;
  const calendar = { event: entry, tally: NO_ANSWERS, canRsvp: false, isSettingRsvp: false, setRsvp: () => {} };
  return <CalendarEventCard calendar={calendar} isFramed />;
}

export function RepositoryPreview({ event }: EventBodyProps) {
  const repository = parseRepositoryAnnouncement(event);
  return repository ? <RepositoryCard repository={repository} /> : <KindSummaryCard event={event} />;
}

/** Images or a video, shown like attachments of a message. */
export function MediaEventCard({ event, only }: EventBodyProps & { readonly only?: 'first' }) {
  const files = [...parseImetaTags(event.tags).values()].filter(({ url }) => sanitizeMediaUrl(url));
  const shown = new Set((only ? files.slice(0, 1) : files).map(({ url }) => url));
  if (shown.size === 0) return <KindSummaryCard event={event} />;
  const tags = event.tags
    .filter((tag) => tag[0] === 'imeta' && shown.has(urlOf(tag)))
    .map((tag) => (only || tag.some((entry) => entry.startsWith('dim ')) ? tag : [...tag, UNKNOWN_SIZE]));
  return (
    <>
      <EventTitle text={tagValue(event.tags, 'title')} />
      <AttachedMedia event={event} tags={tags} />
    </>
  );
}

const urlOf = (tag: readonly string[]): string => tag.find((entry) => entry.startsWith('url '))?.slice(4) ?? '';

/** A passage that a person has highlighted elsewhere (NIP-84). */
export function HighlightCard({ event }: EventBodyProps) {
  const comment = tagValue(event.tags, 'comment')?.trim();
  const passage = event.content.trim();
  const source = event.tags.find(([name, , use]) => name === 'r' && use !== 'mention')?.[1];
  return (
    <CollapsibleNoteBody>
      {comment && <ChatContent event={event} contentOverride={comment} disableNoteEmbeds />}
      {passage && (
        <blockquote className="my-1 border-s-3 border-input/50 ps-3 wrap-anywhere whitespace-pre-wrap italic">
          {passage}
        </blockquote>
      )}
      <ViewOnHostLink url={source} />
    </CollapsibleNoteBody>
  );
}

/** Shows the tags that nearly all kinds of events use for title, summary and image. */
export function KindSummaryCard({ event }: EventBodyProps) {
  const { formatMessage } = useAppIntl();
  const first = (...names: readonly string[]) =>
    names.map((name) => event.tags.find(([tag, value]) => tag === name && value?.trim())?.[1]).find(Boolean);
  const title = first('title', 'name', 'subject');
  const summary = first('summary', 'description');
  const picture = useLoadablePicture(
    event,
    sanitizeMediaUrl(first('image', 'cover', 'thumb')) ?? thumbnailOf(parseImetaTags(event.tags).values()),
  );
  const { label, icon: Icon } = eventKindLabel(event.kind) ?? {};
  if (!title && !summary && !picture && label) {
    return (
      <div className="flex items-center gap-2 text-muted-foreground">
        {Icon && <Icon aria-hidden className="size-5" />}
        {formatMessage(label)}
      </div>
    );
  }
  return (
    <>
      <EventTitle text={title} />
      {picture && <PicturePlace src={picture} className="my-1.5" />}
      {summary && <div className="line-clamp-3 wrap-anywhere text-muted-foreground">{summary}</div>}
    </>
  );
}

const thumbnailOf = (files: Iterable<ImetaInfo>): string | undefined =>
  [...files].map(({ thumbnail }) => sanitizeMediaUrl(thumbnail)).find(Boolean);
