'use no memo';

// Renders the content of a message everywhere.
import { memo, useDeferredValue, useState, useSyncExternalStore, type MouseEvent, type ReactNode } from 'react';
import { useSetting } from '#src/core/config/use-setting.ts';
import { urlHostname } from '#src/core/media/media-urls.ts';
import { useIsMediaHeld, useIsMuted, useMediaHostHold } from '#src/media/hold/media-hold.ts';
import { revealMedia } from '#src/media/hold/revealed-media.ts';
import { emojiTagMap, useCustomEmojis, type EmojiMap } from '#src/personal/emoji/custom-emojis.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { DEFINITION_TAG } from '#src/chat/timeline/fold/definitions/definition-tags.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { settleEveryoneMentions } from '#src/chat/render/text/everyone-mentions.ts';
import { subscribePublicSuffixes } from '#src/chat/render/text/markdown/icann-domain.ts';
import { applyTextMentions, taggedPeople } from '#src/chat/render/text/text-mentions.ts';
import { tokenizeContent } from '#src/chat/render/text/tokenize-content.ts';
import type { ContentEvent, ContentImageRef, MessageToken } from '#src/chat/render/text/types.ts';
import { CollapsibleContent } from './collapsible-content.tsx';
import { countLoneEmoji } from './inline/emoji-only.ts';
import { formulaSpaceFor } from './math/math-render.tsx';
import { formGalleries, headOf, isLongContent } from './plan-content.ts';
import { renderTokenRun } from './render-tokens.tsx';
import type { MediaView, TokenView } from './token-view.ts';
import { useTextMentions } from './use-text-mentions.ts';

const MessageLightbox = lazyPart('page', async () => (await import('./pictures/message-lightbox.tsx')).MessageLightbox);

const HeldPreviews = lazyPart('page', async () => (await import('../cards/held-previews.tsx')).HeldPreviews);

/** Each one is an element with an image, so a text with thousands stays plain text. */
const MAX_CUSTOM_EMOJI = 300;
/** Each one requires a profile. */
const MAX_MENTIONS = 100;
/** Definitions are for words in a conversation, not in a whole book. */
const MAX_EXPLAINED_CHARS = 4_000;
/** The limit for all formulas of a message together. */
const MAX_FORMULA_MARKS = 130;

export interface ChatContentProps {
  readonly event: ContentEvent;
  readonly className?: string;
  /** Shows quoted events and chats only by name, and doesn't clip the text. */
  readonly disableNoteEmbeds?: boolean;
  /** A search term to highlight. */
  readonly highlight?: string | undefined;
  /** Replaces the event's own text. */
  readonly contentOverride?: string | undefined;
  readonly noMentionAtPrefix?: boolean;
  /** Clips plain text after this many lines, at most 6. */
  readonly clampLines?: number;
  /** Never clips the text. */
  readonly isWhole?: boolean;
  /** For longer texts, which support more levels of headings. */
  readonly documentMarkdown?: boolean;
  /** Whether the author may mention everyone. */
  readonly everyoneMention?: boolean;
}

/** Only renders again when its message or a related setting has changed. */
export const ChatContent = memo(function ChatContent(props: ChatContentProps) {
  const { event, contentOverride, documentMarkdown = false, everyoneMention = false } = props;
  const stripTrackingParams = useSetting('stripTrackingParams');
  // Returns the same list until the text changes, or until the list of public suffixes has loaded and changes the
  // result.
  const found = useSyncExternalStore(subscribePublicSuffixes, () =>
    tokenizeContent(event, contentOverride, documentMarkdown, stripTrackingParams),
  );
  const tokens = everyoneMention ? settleEveryoneMentions(found) : found;
  const people = taggedPeople(event);
  if (people.length === 0) return <ContentBox {...props} tokens={tokens} />;
  return <ContentWithMentions {...props} tokens={tokens} people={people} />;
});

interface ContentBoxProps extends ChatContentProps {
  readonly tokens: readonly MessageToken[];
}

function ContentWithMentions({ people, tokens, ...props }: ContentBoxProps & { readonly people: readonly string[] }) {
  return <ContentBox {...props} tokens={applyTextMentions(tokens, useTextMentions(people))} />;
}

function ContentBox({ event, tokens, className, ...props }: ContentBoxProps) {
  const shown = formGalleries(tokens);
  const { media, lightbox } = useMessageMedia(event, shown);
  const emojis = useMessageEmojis(event, media.holdReason);
  const loneEmoji = countEmoji(shown, emojis);
  const view: TokenView = {
    emojis,
    emojiClass: EMOJI_CLASSES[Math.min(2, loneEmoji)],
    highlight: props.highlight,
    noMentionAtPrefix: props.noMentionAtPrefix ?? false,
    glossary: explainsWords(event) ? event.tags : undefined,
    isRollCall: event.content.split(/npub1|nprofile1/, MAX_MENTIONS + 2).length > MAX_MENTIONS + 1,
    formulaSpace: formulaSpaceFor(event.content.split('$', MAX_FORMULA_MARKS).length >> 1),
    author: event.pubkey,
    hasQuotes: !props.disableNoteEmbeds,
    media,
  };
  const clamp = loneEmoji === 0 && shown.every(isClampable) ? props.clampLines : undefined;
  const text = props.contentOverride ?? event.content;
  const draw = (isWhole: boolean): ReactNode => (
    // eslint-disable-next-line jsx-a11y/no-static-element-interactions, jsx-a11y/click-events-have-key-events -- it only keeps clicks to itself
    <div
      dir="auto"
      className={cn(
        'max-w-176 overflow-clip wrap-anywhere whitespace-pre-wrap [overflow-clip-margin:0.25rem]',
        TEXT_CLASSES[Math.min(2, loneEmoji)],
        clamp === undefined ? undefined : (CLAMP_CLASSES[clamp - 1] ?? CLAMP_CLASSES[5]),
        hasEndlessWord(text) && '[font-kerning:none]',
        className,
      )}
      onClick={keepPieceClicks}
    >
      {renderTokenRun(isWhole ? shown : headOf(shown), view)}
    </div>
  );
  const isCut = headOf(shown) !== shown;
  const mayCollapse = !props.disableNoteEmbeds && !props.isWhole && isLongContent(text, shown);
  return (
    <>
      {mayCollapse ? (
        <CollapsibleContent draw={draw} isCut={isCut} />
      ) : isCut && clamp === undefined ? (
        <SteppedContent draw={draw} />
      ) : (
        draw(true)
      )}
      {media.isHeld && heldPreviews(shown).length > 0 && (
        <SeldomPart place={<div className="h-8" />}>
          <HeldPreviews tokens={heldPreviews(shown)} onLoad={media.reveal} />
        </SeldomPart>
      )}
      {lightbox}
    </>
  );
}

/** For long content that isn't clipped: renders the beginning at once, and the rest when the browser has time. */
const SteppedContent = ({ draw }: { readonly draw: (isWhole: boolean) => ReactNode }) =>
  draw(useDeferredValue(true, false));

/**
 * With kerning, browsers measure the rest of a word again for each of its lines, which takes very long for endless
 * words.
 */
const hasEndlessWord = (text: string): boolean =>
  text.length > ENDLESS_WORD && text.split(/\s/).some(({ length }) => length > ENDLESS_WORD);
const ENDLESS_WORD = 1_000;

// Indexed by the number of emoji in a message that consists only of emoji: none, one, several.
const TEXT_CLASSES = [undefined, 'text-[3rem]/tight', 'text-[2.25rem]/tight'];
const EMOJI_CLASSES = [undefined, 'inline-block size-12 object-contain', 'inline-block size-10 object-contain'];

const CLAMP_CLASSES = ['line-clamp-1', 'line-clamp-2', 'line-clamp-3', 'line-clamp-4', 'line-clamp-5', 'line-clamp-6'];
const CLAMPABLE: ReadonlySet<MessageToken['type']> = new Set([
  'text',
  'inline-code',
  'quote',
  'text-mention',
  'everyone-mention',
  'nevent-embed',
  'naddr-embed',
]);
const isClampable = ({ type }: MessageToken): boolean => CLAMPABLE.has(type);

const explainsWords = ({ content, tags }: ContentEvent): boolean =>
  content.length <= MAX_EXPLAINED_CHARS && tags.some(([name]) => name === DEFINITION_TAG);

/** Shown as links until the media of their author may load. */
const PREVIEWS: ReadonlySet<MessageToken['type']> = new Set([
  'link-embed',
  'nevent-embed',
  'naddr-embed',
  'invite-embed',
  'gift-embed',
  'velk-invite-embed',
  'group-invite-embed',
]);

/** Held media has its own button. */
const heldPreviews = (tokens: readonly MessageToken[]): readonly MessageToken[] =>
  tokens.some(({ type }) => /^(?:image|media)-/.test(type)) ? [] : tokens.filter(({ type }) => PREVIEWS.has(type));

function countEmoji([token, ...others]: readonly MessageToken[], emojis: EmojiMap): number {
  return token?.type === 'text' && others.length === 0 ? countLoneEmoji(token.value, emojis) : 0;
}

/** The emoji of the message, unless they are held like other media, and the user's own. */
function useMessageEmojis({ tags, content }: ContentEvent, holdReason: MediaView['holdReason']): EmojiMap {
  const own = useCustomEmojis().emojis;
  if (!hasFewShortcodes(content)) return NO_EMOJIS;
  const emojis = emojiTagMap(tags);
  for (const [shortcode, url] of emojis) if (holdReason(url) !== undefined) emojis.delete(shortcode);
  for (const { shortcode, url } of own) if (!emojis.has(shortcode)) emojis.set(shortcode, url);
  return emojis;
}

const NO_EMOJIS: EmojiMap = new Map();

const hasFewShortcodes = (content: string): boolean => {
  const colons = content.split(':', 2 * MAX_CUSTOM_EMOJI + 2).length - 1;
  return colons >= 2 && colons <= 2 * MAX_CUSTOM_EMOJI;
};

/** Decides which media may load, and provides the lightbox for images. */
function useMessageMedia({ id, pubkey, tags }: ContentEvent, tokens: readonly MessageToken[]) {
  const [opened, setOpened] = useState<ContentImageRef>();
  const isAuthorHeld = useIsMediaHeld(pubkey);
  const isAuthorBlocked = useIsMuted(pubkey);
  const isHostHeld = useMediaHostHold(pubkey, id);
  const holdReason = (url: string, isDirect?: boolean) => {
    if (!isHostHeld(url, isDirect)) return undefined;
    return isAuthorHeld ? '' : (urlHostname(url) ?? url);
  };
  const isHeld = isAuthorHeld && isHostHeld('');
  const reveal = () => revealMedia(id);
  const channelId = tagValue(tags, 'channel');
  const media = { messageId: id, channelId, holdReason, isAuthorBlocked, isHeld, reveal, openImage: setOpened };
  const lightbox = opened && (
    <AskedPart onFailure={() => setOpened(undefined)}>
      <MessageLightbox tokens={tokens} opened={opened} onOpen={setOpened} holdReason={holdReason} />
    </AskedPart>
  );
  return { media, lightbox };
}

/** Links, buttons and images handle their own clicks, which must not reach the click handlers of the message. */
function keepPieceClicks(event: MouseEvent): void {
  if (event.target instanceof Element && event.target.closest('a, button, [role="button"]')) event.stopPropagation();
}
