import { Pin, X } from 'lucide-react';
import type { ReactNode } from 'react';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { CALENDAR_DATE_KIND, CALENDAR_TIME_KIND } from '#src/core/nostr/kinds.ts';
import { type AddressCoordinate, parseAddressCoordinate } from '#src/core/nostr/nip19.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { useAddrEvent } from '#src/chat/render/quotes/use-event.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { ReplyPreviewText } from '#src/chat/timeline/message/reply-line.tsx';
import { ShortAge } from '#src/chat/timeline/message/row/short-age.tsx';
import { usePinnedMessages } from './use-pinned-messages.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'pinnedMessagesBar.title', defaultMessage: 'Pinned messages' },
  close: { id: 'pinnedMessagesBar.close', defaultMessage: 'Close pinned messages' },
  message: { id: 'pinnedMessagesBar.pinnedMessage', defaultMessage: 'Pinned message' },
  event: { id: 'pinnedMessagesBar.pinnedEvent', defaultMessage: 'Pinned event' },
  jump: { id: 'pinnedMessagesBar.jump', defaultMessage: 'Jump' },
  jumpTip: { id: 'pinnedMessagesBar.jumpToMessage', defaultMessage: 'Jump to message' },
  unpin: { id: 'pinnedMessagesBar.unpin', defaultMessage: 'Unpin' },
  unpinMessage: { id: 'pinnedMessagesBar.unpinMessage', defaultMessage: 'Unpin message' },
  unpinEvent: { id: 'pinnedMessagesBar.unpinEvent', defaultMessage: 'Unpin event' },
});
const KINDS = messageDescriptorMap({
  article: { id: 'pinnedMessagesBar.kind.article', defaultMessage: 'Article' },
  wiki: { id: 'pinnedMessagesBar.kind.wiki', defaultMessage: 'Wiki page' },
  calendar: { id: 'pinnedMessagesBar.kind.calendar', defaultMessage: 'Calendar event' },
  other: { id: 'pinnedMessagesBar.kind.other', defaultMessage: 'Kind {kind}' },
});
const KIND_NAMES = new Map<number, keyof typeof KINDS>([
  [30_023, 'article'],
  [30_818, 'wiki'],
  [CALENDAR_DATE_KIND, 'calendar'],
  [CALENDAR_TIME_KIND, 'calendar'],
]);

export interface PinnedMessagesBarProps {
  readonly relayUrl: RelayUrl;
  readonly groupId: string;
  /** Ids of messages, and addresses of replaceable events. */
  readonly pinnedRefs: readonly string[];
  readonly onJump: (messageId: string) => void;
  /** Undefined if the user may not unpin. */
  readonly onUnpin: ((ref: string) => void) | undefined;
  readonly onClose: () => void;
}

/** The pinned messages of a group, above its conversation. */
export function PinnedMessagesBar({ groupId, onClose, onJump, onUnpin, pinnedRefs, relayUrl }: PinnedMessagesBarProps) {
  const { formatMessage } = useAppIntl();
  const { isHidden, messageOf } = usePinnedMessages(relayUrl, groupId, pinnedRefs);
  const shown = pinnedRefs.filter((ref) => !isHidden(ref));
  return (
    <section
      aria-label={formatMessage(MESSAGES.title)}
      className="flex max-h-[min(20rem,45%)] flex-none animate-enter flex-col border-b border-chrome-divider"
    >
      <header className="flex flex-none items-center gap-2 ps-4 pe-2 text-sm font-semibold">
        <Pin aria-hidden className="size-4 text-muted-foreground" />
        <h2>{formatMessage(MESSAGES.title)}</h2>
        <span className="num font-normal text-muted-foreground">{shown.length}</span>
        <IconButton label={formatMessage(MESSAGES.close)} onClick={onClose} className="ms-auto touch:size-11">
          <X />
        </IconButton>
      </header>
      <ul className="min-h-0 overflow-y-auto overscroll-contain pb-1">
        {shown.map((ref) => {
          const address = parseAddressCoordinate(ref);
          const unpin = onUnpin && (() => onUnpin(ref));
          if (address && Number.isInteger(address.kind))
            return <PinnedEventItem key={ref} {...{ address, relayUrl }} onUnpin={unpin} />;
          const message = messageOf(ref);
          return (
            <PinnedMessageItem key={ref} message={message} onJump={() => onJump(message?.id ?? ref)} onUnpin={unpin} />
          );
        })}
      </ul>
    </section>
  );
}

interface PinnedMessageItemProps {
  /** Undefined until it is loaded. */
  readonly message: TimelineMessage | undefined;
  readonly onJump: () => void;
  readonly onUnpin: (() => void) | undefined;
}

function PinnedMessageItem({ message, onJump, onUnpin }: PinnedMessageItemProps) {
  const { formatMessage } = useAppIntl();
  return (
    <Item unpinLabel={formatMessage(MESSAGES.unpinMessage)} onJump={onJump} onUnpin={onUnpin}>
      <button type="button" onClick={onJump} className="block w-full text-start">
        {message ? <Excerpt event={message} /> : <Missing>{formatMessage(MESSAGES.message)}</Missing>}
      </button>
    </Item>
  );
}

interface PinnedEventItemProps {
  readonly address: AddressCoordinate;
  readonly relayUrl: RelayUrl;
  readonly onUnpin: (() => void) | undefined;
}

function PinnedEventItem({ address, onUnpin, relayUrl }: PinnedEventItemProps) {
  const { formatMessage } = useAppIntl();
  const { data: event } = useAddrEvent(address, [relayUrl]);
  return (
    <Item unpinLabel={formatMessage(MESSAGES.unpinEvent)} onUnpin={onUnpin}>
      <span className="block text-xs text-muted-foreground">
        {formatMessage(KINDS[KIND_NAMES.get(address.kind) ?? 'other'], { kind: address.kind })}
      </span>
      {event ? (
        <Excerpt event={event} title={tagValue(event.tags, 'title')} />
      ) : (
        <Missing>{formatMessage(MESSAGES.event)}</Missing>
      )}
    </Item>
  );
}

interface ItemProps {
  readonly unpinLabel: string;
  /** Undefined for events outside of the conversation. */
  readonly onJump?: () => void;
  readonly onUnpin: (() => void) | undefined;
  readonly children: ReactNode;
}

const ACTION = 'mt-1 group-hover:opacity-100 focus-visible:opacity-100 pointer-fine:opacity-0 touch:h-11';

function Item({ children, onJump, onUnpin, unpinLabel }: ItemProps) {
  const { formatMessage } = useAppIntl();
  return (
    <li className="group flex items-start ps-4 pe-2 hover:bg-wash">
      <div className="min-w-0 flex-1 py-1.5 pe-2">{children}</div>
      {onJump && (
        <Button
          variant="ghost"
          size="small"
          data-tip={formatMessage(MESSAGES.jumpTip)}
          onClick={onJump}
          // The text next to it does the same, and touch screens have no room to spare.
          className={cn(ACTION, 'touch:hidden')}
        >
          {formatMessage(MESSAGES.jump)}
        </Button>
      )}
      {onUnpin && (
        <Button variant="ghost" size="small" aria-label={unpinLabel} onClick={onUnpin} className={ACTION}>
          {formatMessage(MESSAGES.unpin)}
        </Button>
      )}
    </li>
  );
}

interface ExcerptProps {
  readonly event: Pick<TimelineMessage, 'content' | 'created_at' | 'pubkey' | 'tags'>;
  readonly title?: string | undefined;
}

const Excerpt = ({ event: { content, created_at: createdAt, pubkey, tags }, title }: ExcerptProps) => (
  <>
    <span className="flex items-baseline gap-1.5 text-sm">
      <span className="truncate font-semibold">
        <UserName pubkey={pubkey} />
      </span>
      <span className="num text-xs text-muted-foreground">
        <ShortAge since={createdAt} />
      </span>
    </span>
    <span className="line-clamp-2 text-sm wrap-anywhere">
      {title || <ReplyPreviewText content={content} tags={tags} />}
    </span>
  </>
);

const Missing = ({ children }: { readonly children: string }) => (
  <span className="block text-sm text-muted-foreground">{children}</span>
);
