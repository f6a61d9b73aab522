import { BadgeCheck, Lock, Pin, RefreshCw, X } from 'lucide-react';
import { useState } from 'react';
import type { EventId } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Lightbox } from '#src/media/lightbox/lightbox.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { ReplyPreviewText } from '#src/chat/timeline/message/reply-line.tsx';
import { ShortAge } from '#src/chat/timeline/message/row/short-age.tsx';
import { imageAttachmentsWithDims } from '#src/community/admin/messages/message-attachments.ts';
import { PinAttachments } from './pin-attachments.tsx';
import type { ShownPin } from './proof/channel-pins.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'pinnedBar.title', defaultMessage: 'Pinned messages' },
  close: { id: 'pinnedBar.close', defaultMessage: 'Close pinned messages' },
  publishing: {
    id: 'pinnedBar.publishingRevision',
    defaultMessage: 'Publishing the revision so later members see it too…',
  },
  staleEdits: {
    id: 'pinnedBar.staleEdits',
    defaultMessage:
      '{count, plural, one {# pin edited. Publishing the revision shortly.} other {# pins edited. Publishing the revision shortly.}}',
  },
  now: { id: 'pinnedBar.now', defaultMessage: 'Now' },
  dark: {
    id: 'pinnedBar.darkPins',
    defaultMessage:
      "This channel has pins from before you joined. They were sealed with keys you don't hold. An admin can republish them to bring them back.",
  },
  proven: {
    id: 'pinnedBar.proven',
    defaultMessage:
      'Proven: this author signed exactly these words. Verified from the pin itself, with no history and no old keys.',
  },
  edited: { id: 'pinnedBar.edited', defaultMessage: '(edited)' },
  staleEdit: {
    id: 'pinnedBar.staleEdit',
    defaultMessage:
      'The author revised this. You can read the revision; members who joined later still see the original until an admin refreshes the pin.',
  },
  provenEdit: {
    id: 'pinnedBar.provenEdit',
    defaultMessage: 'The author revised this, and the revision is proven for everyone.',
  },
  unpin: { id: 'pinnedBar.unpin', defaultMessage: 'Unpin' },
});

/** References to events are removed, because there is no room for cards. */
const EMBEDDED_EVENT = /(?:nostr:)?(?:note1|nevent1|naddr1)[02-9ac-hj-np-z]+/gi;

export interface PinnedBarProps {
  /** Empty if they can't be read. */
  readonly pins: readonly ShownPin[];
  /** Number of pins with outdated text that the user may update. */
  readonly staleEdits: number;
  readonly isRefreshing: boolean;
  readonly isUnpinning: boolean;
  readonly onRefresh: () => void;
  readonly onJump: (pin: ShownPin) => void;
  readonly onUnpin: ((rumorId: EventId) => void) | undefined;
  readonly onClose: () => void;
}

/** The pinned messages of a channel, above its timeline. */
export function PinnedBar({ isRefreshing, isUnpinning, onClose, onRefresh, pins, staleEdits, ...act }: PinnedBarProps) {
  const { formatMessage } = useAppIntl();
  const title = formatMessage(MESSAGES.title);
  const images = pins.map((pin) => imageAttachmentsWithDims(pin));
  const media = images.flat();
  const [opened, setOpened] = useState<number>();
  const step = (by: number) => () => setOpened((index = 0) => (index + by + media.length) % media.length);
  return (
    <section
      aria-label={title}
      className="flex max-h-[min(20rem,45%)] flex-none animate-enter flex-col border-b border-chrome-divider"
    >
      <header className="flex flex-none items-center gap-2 ps-4 pe-2 text-sm font-semibold">
        <Pin aria-hidden className="size-4 text-muted-foreground" />
        <h2>{title}</h2>
        {pins.length > 0 && <span className="num font-normal text-muted-foreground">{pins.length}</span>}
        <IconButton label={formatMessage(MESSAGES.close)} onClick={onClose} className="ms-auto touch:size-11">
          <X />
        </IconButton>
      </header>
      {staleEdits > 0 && (
        <button
          type="button"
          disabled={isRefreshing}
          onClick={onRefresh}
          className="flex flex-none items-center gap-2 px-4 pb-2 text-start text-sm text-muted-foreground"
        >
          <RefreshCw aria-hidden className={cn('size-4 flex-none', isRefreshing && 'animate-spin')} />
          {isRefreshing ? (
            formatMessage(MESSAGES.publishing)
          ) : (
            <span>
              {formatMessage(MESSAGES.staleEdits, { count: staleEdits })}{' '}
              <span className="underline">{formatMessage(MESSAGES.now)}</span>
            </span>
          )}
        </button>
      )}
      {pins.length === 0 && (
        <p className="flex gap-2 px-4 pb-3 text-sm text-muted-foreground">
          <Lock aria-hidden className="mt-0.5 size-4 flex-none" />
          {formatMessage(MESSAGES.dark)}
        </p>
      )}
      <ul className="min-h-0 overflow-y-auto overscroll-contain pb-1">
        {pins.map((pin, index) => (
          <PinRow
            key={pin.rumorId}
            pin={pin}
            isBusy={isUnpinning}
            onOpenImage={(image) => setOpened(images.slice(0, index).flat().length + image)}
            {...act}
          />
        ))}
      </ul>
      {opened !== undefined && opened < media.length && (
        <Lightbox
          media={media}
          currentIndex={opened}
          onClose={() => setOpened(undefined)}
          onNext={step(1)}
          onPrev={step(-1)}
        />
      )}
    </section>
  );
}

interface PinRowProps extends Pick<PinnedBarProps, 'onJump' | 'onUnpin'> {
  readonly pin: ShownPin;
  readonly isBusy: boolean;
  readonly onOpenImage: (index: number) => void;
}

function PinRow({ isBusy, onJump, onOpenImage, onUnpin, pin }: PinRowProps) {
  const { formatMessage } = useAppIntl();
  const { author, content, createdAt, edited, hasStaleEdit, rumorId, tags } = pin;
  return (
    <li className="group flex items-start gap-2 ps-4 pe-2 hover:bg-wash">
      <div className="min-w-0 flex-1 py-1.5">
        <button type="button" onClick={() => onJump(pin)} className="block w-full text-start">
          <span className="flex items-baseline gap-1.5 text-sm">
            <span className="truncate font-semibold">
              <UserName pubkey={author} />
            </span>
            <BadgeCheck
              role="img"
              aria-label={formatMessage(MESSAGES.proven)}
              data-tip={formatMessage(MESSAGES.proven)}
              className="size-3.5 flex-none self-center text-success"
            />
            <span className="num text-xs text-muted-foreground">
              <ShortAge since={createdAt} />
            </span>
            {edited && (
              <span
                data-tip={formatMessage(hasStaleEdit ? MESSAGES.staleEdit : MESSAGES.provenEdit)}
                className="text-xs text-muted-foreground"
              >
                {formatMessage(MESSAGES.edited)}
              </span>
            )}
          </span>
          <span className="line-clamp-2 text-sm wrap-anywhere">
            <ReplyPreviewText content={content.replace(EMBEDDED_EVENT, '')} tags={tags} hideMediaPlaceholder />
          </span>
        </button>
        <PinAttachments pin={pin} onOpenImage={onOpenImage} />
      </div>
      {onUnpin && (
        <Button
          variant="ghost"
          size="small"
          busy={isBusy}
          onClick={() => onUnpin(rumorId)}
          className="mt-1 group-hover:opacity-100 focus-visible:opacity-100 aria-busy:opacity-100 pointer-fine:opacity-0 touch:h-11"
        >
          {formatMessage(MESSAGES.unpin)}
        </Button>
      )}
    </li>
  );
}
