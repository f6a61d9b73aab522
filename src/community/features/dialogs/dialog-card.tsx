import { GitBranch, MessageSquare, MessagesSquare, Users } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { formatDateTime, formatShortAge, toIsoTimestamp } from '#src/core/time-format.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { useFallbackImageSource } from '#src/shell/ui/people/use-fallback-image-source.ts';
import { useMediaSource } from '#src/shell/ui/people/use-media-source.ts';
import { useDecryptedImage } from '#src/media/encrypted/use-decrypted-image.ts';
import { useMediaHostHold } from '#src/media/hold/media-hold.ts';
import { PlainImage } from '#src/media/pictures/still-aware-image.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { firstImageOf, type MessageImage } from '#src/chat/timeline/message/first-image.ts';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { byTime, dialogActivity } from './dialog-activity.ts';
import type { FoldedDialog } from './fold-dialogs.ts';
import { useDialogMessages } from './use-dialog-messages.ts';

const MESSAGES = messageDescriptorMap({
  loadedMessages: {
    id: 'dialogs.loadedMessages',
    defaultMessage: '{count, plural, one {# message} other {# messages}}',
  },
  branches: { id: 'dialogs.branches', defaultMessage: '{count, plural, one {# branch} other {# branches}}' },
  participants: {
    id: 'dialogs.participants',
    defaultMessage: '{count, plural, one {# participant} other {# participants}}',
  },
  lastActivity: { id: 'dialogs.lastActivity', defaultMessage: 'Updated {time}' },
  all: { id: 'pulse.all', defaultMessage: 'View all' },
  less: { id: 'pulse.less', defaultMessage: 'Show less' },
});
const MAX_AVATARS = 5;
const FIRST_CHIPS = 6;
const NOTHING: readonly TimelineMessage[] = [];

export interface DialogCardProps {
  readonly dialog: FoldedDialog;
  /** In the reader's language. */
  readonly topicNames: readonly string[];
  readonly onOpen: () => void;
}

/** A dialog in a list, with its subject, participants and activity. */
export function DialogCard({ dialog, onOpen, topicNames }: DialogCardProps) {
  'use no memo'; // The compiler would keep times in the previous language.
  const { formatMessage } = useAppIntl();
  const messages = useDialogMessages(dialog);
  const { branches, count, latest, participants, visibleMessages } = dialogActivity(dialog, messages ?? NOTHING);
  const text = (message: (typeof MESSAGES)[keyof typeof MESSAGES], number: number) =>
    messages ? formatMessage(message, { count: number }) : '…';
  return (
    <button
      type="button"
      onClick={onOpen}
      className="frame cut flex h-full w-full flex-col gap-2.5 rounded-sm p-3 text-start [--frame-line:var(--line)] hover:bg-wash"
    >
      <span className="flex w-full min-w-0 items-start gap-3">
        <DialogPicture dialog={dialog} messages={visibleMessages} />
        <span className="min-w-0 flex-1 self-center">
          <span className="line-clamp-2 font-semibold wrap-anywhere">{dialog.title}</span>
          <DialogChips topicNames={topicNames} tags={dialog.tags} />
        </span>
      </span>
      <span className="mt-auto flex w-full flex-wrap items-center gap-x-3 gap-y-1 text-xs text-muted-foreground">
        {participants.length > 0 && (
          <span className="flex *:ring-2 *:ring-(--ground) *:not-first:-ms-1.25">
            {participants.slice(0, MAX_AVATARS).map((pubkey) => (
              <PersonAvatar key={pubkey} pubkey={pubkey} className="size-6" withName />
            ))}
          </span>
        )}
        <Fact icon={<MessageSquare />}>{text(MESSAGES.loadedMessages, count)}</Fact>
        <Fact icon={<GitBranch />}>{text(MESSAGES.branches, branches)}</Fact>
        <Fact icon={<Users />}>{text(MESSAGES.participants, participants.length)}</Fact>
        {latest > 0 && (
          <time dateTime={toIsoTimestamp(latest)} title={formatDateTime(latest)}>
            {formatMessage(MESSAGES.lastActivity, { time: formatShortAge(latest) })}
          </time>
        )}
      </span>
    </button>
  );
}

interface FactProps {
  readonly icon: ReactNode;
  readonly children: ReactNode;
}

const Fact = ({ children, icon }: FactProps) => (
  <span className="num inline-flex items-center gap-1 [&>.lucide]:size-3.5">
    {icon}
    {children}
  </span>
);

export interface DialogChipsProps {
  readonly topicNames: readonly string[];
  readonly tags: readonly string[];
  /** If false, the remaining chips are only counted. */
  readonly canShowAll?: boolean;
}

/** The topics and tags of a dialog. Long lists are shortened, because they would take the space of the messages. */
export function DialogChips({ canShowAll = false, tags, topicNames }: DialogChipsProps) {
  const { formatMessage, formatNumber } = useAppIntl();
  const [isWhole, setIsWhole] = useState(false);
  const count = topicNames.length + tags.length;
  if (count === 0) return null;
  const room = isWhole || count <= FIRST_CHIPS + 1 ? count : FIRST_CHIPS;
  const rest = `+${formatNumber(count - room)}`;
  return (
    <span className="mt-1 flex flex-wrap items-center gap-x-1.5 gap-y-1 text-xs text-muted-foreground">
      {topicNames.slice(0, room).map((name) => (
        <span key={name} className="cut-sm max-w-48 truncate bg-wash px-1.5 py-0.5">
          {name}
        </span>
      ))}
      {tags.slice(0, Math.max(0, room - topicNames.length)).map((tag) => (
        <span key={`#${tag}`} className="max-w-48 truncate py-0.5">
          #{tag}
        </span>
      ))}
      {canShowAll && count > FIRST_CHIPS + 1 ? (
        <button
          type="button"
          aria-expanded={isWhole}
          aria-label={formatMessage(isWhole ? MESSAGES.less : MESSAGES.all)}
          onClick={() => setIsWhole(!isWhole)}
          className="py-0.5 font-semibold hover:text-foreground hover:underline touch:-my-1.5 touch:min-h-8"
        >
          {isWhole ? formatMessage(MESSAGES.less) : rest}
        </button>
      ) : (
        room < count && <span className="num py-0.5">{rest}</span>
      )}
    </span>
  );
}

const PICTURE = 'size-12 flex-none rounded-sm object-cover';

interface DialogPictureProps {
  readonly dialog: FoldedDialog;
  readonly messages: readonly TimelineMessage[];
}

/** The dialog's own picture, or else the first one that was sent in it. */
export function DialogPicture({ dialog, messages }: DialogPictureProps) {
  const { author, id, image } = dialog;
  const isHeld = useMediaHostHold(author, id);
  const decrypted = useDecryptedImage(image && !isHeld(image.url) ? image : undefined);
  if (decrypted) return <img src={decrypted} alt="" className={PICTURE} />;
  const found = image ? undefined : earliestImage(messages);
  return found ? <SentPicture {...found} /> : <NoPicture />;
}

const NoPicture = () => (
  <span aria-hidden className={cn(PICTURE, 'grid place-items-center bg-secondary text-muted-foreground')}>
    <MessagesSquare className="size-5" />
  </span>
);

interface FoundImage {
  readonly message: TimelineMessage;
  readonly image: MessageImage;
}

function earliestImage(messages: readonly TimelineMessage[]): FoundImage | undefined {
  for (const message of messages.toSorted(byTime)) {
    const image = firstImageOf(message);
    if (image) return { message, image };
  }
  return undefined;
}

function SentPicture({ image, message }: FoundImage) {
  const isHeld = useMediaHostHold(message.pubkey, message.id);
  const fallbacks = image.fallbacks?.filter((url) => !isHeld(url));
  const picture = useFallbackImageSource(isHeld(image.url) ? undefined : image.url, { ...image, fallbacks });
  const media = useMediaSource(picture.failed ? undefined : picture.src);
  if (media.status !== 'ready') return <NoPicture />;
  return <PlainImage src={media.src} alt="" onError={() => picture.onError()} className={PICTURE} />;
}
