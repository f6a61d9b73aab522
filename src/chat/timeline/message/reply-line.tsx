'use no memo';

// The parts of the line above a reply that shows the answered message.
import { Reply } from 'lucide-react';
import { createContext, useContext, type ReactNode } from 'react';
import { useUserBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import type { AttachmentEncryption } from '#src/core/contracts/media.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { EmojiTextContext, type EventTags } from '#src/shell/ui/people/people-context.ts';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { useFallbackImageSource } from '#src/shell/ui/people/use-fallback-image-source.ts';
import { useMediaSource } from '#src/shell/ui/people/use-media-source.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { formulaSpaceFor, MathRender } from '#src/chat/render/content/math/math-render.tsx';
import { splitMath } from '#src/chat/render/text/markdown/math.ts';
import type { ReplyQuote } from '#src/chat/timeline/fold/types.ts';
import { PlainImage } from '#src/media/pictures/still-aware-image.tsx';
import { rememberCopiedQuote } from '../list/quotes/remembered-quote.ts';
import { BannedUserTombstone, HiddenTombstone } from './lazy-tombstones.ts';
import { PersonAvatar } from './person-avatar.tsx';
import { previewPieces } from './reply-preview.ts';

const MESSAGES = messageDescriptorMap({
  inReplyTo: { id: 'chatMessage.inReplyTo', defaultMessage: 'In reply to' },
  findOriginal: { id: 'chatMessage.findOriginal', defaultMessage: 'Find the original message' },
  notLoaded: { id: 'chatMessage.originalNotLoaded', defaultMessage: 'Original message not loaded' },
});

/** The quote in the reply whose line is being rendered. */
export const QuoteContext = createContext<ReplyQuote | undefined>(undefined);

export interface ReplyContextLineProps {
  /** Without a name, nothing is rendered. */
  readonly name: string | undefined;
  readonly pubkey?: string | undefined;
  readonly preview?: ReactNode;
  readonly thumbnail?: ReactNode;
  /** Jumps to the answered message. */
  readonly onClick?: (() => void) | undefined;
}

export function ReplyContextLine({ name, pubkey, preview, thumbnail, onClick }: ReplyContextLineProps) {
  const quote = useContext(QuoteContext);
  const isBlocked = useUserBlockedPredicate();
  if (!name) return null;
  return (
    <Line onClick={onClick}>
      {pubkey && <PersonAvatar pubkey={pubkey} className="size-4" />}
      <span className="max-w-1/2 flex-none truncate font-medium text-foreground">
        {pubkey ? <UserName pubkey={pubkey} name={name} /> : name}
      </span>
      {!quote && thumbnail}
      {pubkey && isBlocked(pubkey) ? (
        <SeldomPart>
          <BannedUserTombstone />
        </SeldomPart>
      ) : quote ? (
        <QuotedPart quote={quote} />
      ) : (
        preview && <span className="truncate">{preview}</span>
      )}
    </Line>
  );
}

/** Shown while the answered message isn't loaded. */
export function MissingParentLine({ onClick }: Pick<ReplyContextLineProps, 'onClick'>) {
  const { formatMessage } = useAppIntl();
  const quote = useContext(QuoteContext);
  return (
    <Line onClick={onClick} tip={formatMessage(MESSAGES.findOriginal)}>
      <Reply aria-hidden className="size-3.5 stroke-2" />
      {quote ? <QuotedPart quote={quote} /> : <i className="truncate">{formatMessage(MESSAGES.notLoaded)}</i>}
    </Line>
  );
}

/** Shown if the user has blocked the answered message. Its quote in the reply is hidden, too. */
export const HiddenParentLine = () => (
  <Line onClick={undefined}>
    <SeldomPart>
      <HiddenTombstone />
    </SeldomPart>
  </Line>
);

interface LineProps {
  readonly onClick: (() => void) | undefined;
  readonly tip?: string;
  readonly children: ReactNode;
}

function Line({ onClick, tip, children }: LineProps) {
  const { formatMessage } = useAppIntl();
  const quote = useContext(QuoteContext);
  const classes = cn(
    'flex min-h-6 w-fit max-w-[min(100%,47rem)] items-center gap-1.5 pl-4.25 text-start text-sm text-muted-foreground touch:min-h-8',
    // The connecting line from the middle of the avatar below up to this line.
    'before:mr-0.5 before:h-2 before:w-6 before:flex-none before:self-end before:rounded-tl-sm before:border-t-[1.5px] before:border-l-[1.5px] before:border-input',
  );
  const jump = () => {
    rememberCopiedQuote(quote);
    onClick?.();
  };
  return (
    <>
      <span className="sr-only">{formatMessage(MESSAGES.inReplyTo)} </span>
      {onClick ? (
        <button type="button" data-tip={tip} onClick={jump} className={cn(classes, 'hover:text-foreground')}>
          {children}
        </button>
      ) : (
        <div className={classes}>{children}</div>
      )}
    </>
  );
}

const QuotedPart = ({ quote }: { readonly quote: ReplyQuote }) => (
  <span className="my-0.5 line-clamp-3 border-s-2 border-input ps-2">
    <QuoteText text={quote.text} />
  </span>
);

export interface ReplyPreviewTextProps {
  readonly content: string;
  /** The tags of the answered message, which define its custom emoji. */
  readonly tags?: EventTags;
  /** Set this if a thumbnail is shown beside the text. */
  readonly hideMediaPlaceholder?: boolean;
}

export function ReplyPreviewText({ content, tags = [], hideMediaPlaceholder = false }: ReplyPreviewTextProps) {
  const drawEmojiText = useContext(EmojiTextContext);
  return previewPieces(content, hideMediaPlaceholder).map((piece, index) => {
    if (piece.type === 'mention') return <ReplyMentionChip key={index} pubkey={piece.pubkey} />;
    if (piece.type === 'spoiler') return <span key={index} className="inline-block h-3 w-10 rounded-xs bg-wash-3" />;
    return <span key={index}>{drawEmojiText({ text: piece.text, tags })}</span>;
  });
}

const ReplyMentionChip = ({ pubkey }: { readonly pubkey: string }) => (
  <span className="font-medium">
    @<UserName pubkey={pubkey} />
  </span>
);

export interface PreviewImage {
  readonly url: string;
  readonly encryption?: AttachmentEncryption;
  readonly mime?: string;
  readonly fallbacks?: readonly string[];
}

/** The first image of the answered message, shown once it is loaded. */
export function ReplyThumbnail({ image }: { readonly image: PreviewImage }) {
  const picture = useFallbackImageSource(image.url, image);
  const media = useMediaSource(picture.failed ? undefined : picture.src);
  if (media.status !== 'ready') return null;
  return (
    <PlainImage
      alt=""
      src={media.src}
      decoding="async"
      draggable={false}
      onError={() => picture.onError()}
      className="size-4 flex-none rounded-xs object-cover"
    />
  );
}

export interface QuoteTextProps {
  readonly text: string;
  readonly oneLine?: boolean;
}

/** Quoted text with rendered formulas. */
export function QuoteText({ text, oneLine = false }: QuoteTextProps) {
  const pieces = splitMath(text);
  return (
    <span className={oneLine ? undefined : 'wrap-anywhere whitespace-pre-wrap [tab-size:2]'}>
      {pieces.map((piece, index) =>
        piece.type === 'text' ? (
          piece.value
        ) : (
          <MathRender
            key={index}
            latex={piece.latex}
            raw={piece.raw}
            display={false}
            space={formulaSpaceFor(pieces.length)}
          />
        ),
      )}
    </span>
  );
}
