// Where people write, in every kind of chat. The host says where a message goes; this makes its text and its tags.
import { SendHorizontal, Smile } from 'lucide-react';
import {
  useContext,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
  type FormEvent,
  type KeyboardEvent,
  type RefObject,
} from 'react';
import { useAppContext } from '#src/core/config/app-context.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { relayRejectionText } from '#src/core/relay/relay-rejection-text.ts';
import { stripTrackingParams } from '#src/core/urls/tracking-params.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useCustomEmojis } from '#src/personal/emoji/custom-emojis.ts';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/icon-button.tsx';
import { useMentionListener } from '#src/shell/ui/people/mention-listeners.ts';
import { toast } from '#src/shell/ui/toast.ts';
import { sendOnEnterFor } from '#src/chat/render/text/send-on-enter.ts';
import type { ReplyTarget } from '#src/chat/timeline/fold/types.ts';
import { useCommandClickListener } from '../timeline/message/command-clicks.ts';
import { useComposerAnchor } from '../timeline/message/menu/composer-anchor.ts';
import { runSlashCommand } from '../timeline/panels/slash/run-slash-command.ts';
import { SlashCommandAutocomplete } from '../timeline/panels/slash/slash-command-autocomplete.tsx';
import {
  isSupported,
  parseSlashCommand,
  pubkeyFromMention,
  type ParsedSlashCommand,
  type SlashCapability,
  type SlashCommandAction,
} from '../timeline/panels/slash/slash-commands.ts';
import { EmojiShortcodeAutocomplete } from './complete/emoji-shortcode-autocomplete.tsx';
import { completeTypedShortcode } from './complete/emoji-shortcodes.ts';
import { MentionAutocomplete, type MentionableRole } from './complete/mention-autocomplete.tsx';
import { composerKeyOf } from './draft/composer-drafts.ts';
import { useComposerDraft } from './draft/use-composer-draft.ts';
import { EmojiPanel } from './emoji-panel.tsx';
import { buildMessageTags } from './message-tags.ts';
import { QuotePreviewBar } from './preview/quote-preview-bar.tsx';
import { ReplyPreviewBar } from './preview/reply-preview-bar.tsx';
import { findQuotedReferences } from './quoted-references.ts';
import { RichTextArea } from './text/rich-text-area.tsx';
import { canAutoFocus, registerTypeToFocus } from './text/type-to-focus.ts';
import { useRichText } from './text/use-rich-text.ts';
import { shouldSignalTyping } from './typing/typing-rules.ts';
import { useTextBoxHeight } from './use-text-box-height.ts';

const MESSAGES = messageDescriptorMap({
  placeholder: { id: 'chatComposer.placeholder', defaultMessage: 'Message this channel…' },
  send: { id: 'chatComposer.sendMessage', defaultMessage: 'Send message' },
  emoji: { id: 'chatComposer.emoji', defaultMessage: 'Emoji' },
  notSent: { id: 'chatComposer.messageNotSent', defaultMessage: 'Message not sent' },
  signerDown: {
    id: 'chatComposer.signerDown',
    defaultMessage: "Couldn't reach your signer. Check your remote signer connection and try again.",
  },
  commandFailed: { id: 'chatComposer.commandFailed', defaultMessage: 'Command failed' },
  actionFailed: { id: 'chatComposer.actionFailed', defaultMessage: 'The action could not be completed.' },
});

const MAX_COMPOSER_CHARS = 5_000;
const COUNT_FROM_CHARS = 4_000;
const NO_ROLES: readonly MentionableRole[] = [];

/** What the writer has decided for a message beside its text. */
interface Choices {
  /** Roles that were picked from the list. */
  readonly roleIds: ReadonlySet<string>;
  /** References, as they stand in the text, that are only to be links. */
  readonly plainLinks: ReadonlySet<string>;
}

const NO_CHOICES: Choices = { roleIds: new Set(), plainLinks: new Set() };

export interface ChatComposerProps {
  /** The relay of a relay group or a workspace server; "dm" for every other chat. */
  readonly relayUrl: string;
  readonly groupId: string;
  /** Sends what was written. A failure is told here, and the text comes back. */
  readonly sendOverride: (content: string, tags: string[][]) => Promise<void>;
  /** The message travels encrypted, and nothing in its tags may lead out. */
  readonly sealed?: boolean;
  /** Why nothing can be sent now. */
  readonly canSend?: (() => string | undefined) | undefined;
  readonly replyTo?: (ReplyTarget & { readonly content: string }) | undefined;
  readonly onCancelReply?: (() => void) | undefined;
  readonly onJumpToReply?: ((id: string) => void) | undefined;
  readonly onSent?: (() => void) | undefined;
  readonly onTyping?: (() => void) | undefined;
  /** Opens the writer's last message for a change; false when there is none. */
  readonly onEditLast?: (() => boolean) | undefined;
  /** The person may act on others here, also by commands. */
  readonly canModerate?: boolean | undefined;
  /** Does what a command asks of the chat: without it such commands are plain text. */
  readonly onSlashAction?: ((action: SlashCommandAction) => void | Promise<void>) | undefined;
  readonly mentionPubkeys?: readonly string[] | undefined;
  readonly canMentionEveryone?: boolean | undefined;
  readonly mentionRoles?: readonly MentionableRole[] | undefined;
  readonly placeholder?: string | undefined;
  /** Tells several composers of one chat apart. */
  readonly draftScope?: string | undefined;
  readonly autoFocus?: boolean | undefined;
}

/** Another chat gets another composer, with its own draft. */
export function ChatComposer(props: ChatComposerProps) {
  const key = composerKeyOf(props.relayUrl, props.groupId, props.draftScope);
  return <Composer key={key} composerKey={key} {...props} />;
}

function Composer({
  autoFocus = false,
  canMentionEveryone = false,
  canModerate = false,
  canSend,
  composerKey,
  groupId,
  mentionPubkeys,
  mentionRoles = NO_ROLES,
  onCancelReply,
  onEditLast,
  onJumpToReply,
  onSent,
  onSlashAction,
  onTyping,
  placeholder,
  relayUrl,
  replyTo,
  sealed = false,
  sendOverride,
}: ChatComposerProps & { readonly composerKey: string }) {
  const { formatMessage } = useAppIntl();
  const { config } = useAppContext();
  const { user } = useContext(CurrentUserContext);
  const { emojis } = useCustomEmojis();
  const isTouch = useIsCoarsePointer();
  const draft = useComposerDraft(composerKey);
  const [choices, setChoices] = useState(NO_CHOICES);
  const [isPicking, setPicking] = useState(false);
  const textareaRef = useRef<HTMLTextAreaElement>(null);
  const emojiButtonRef = useRef<HTMLButtonElement>(null);
  const anchor = useComposerAnchor();

  const rich = useRichText({
    value: draft.text,
    onValueChange: draft.setText,
    textareaRef,
    maxLength: MAX_COMPOSER_CHARS,
    emojiUrl: (code) => emojis.find(({ shortcode }) => shortcode === code)?.url,
    completeEdit: (display, caret, previous) =>
      display.length === previous.length + 1 && display[caret - 1] === ':'
        ? completeTypedShortcode(display, caret, new Set(emojis.map(({ shortcode }) => shortcode)))
        : null,
  });
  useTextBoxHeight(textareaRef, rich.display, 'bar');

  const focusNextFrame = () => void requestAnimationFrame(() => textareaRef.current?.focus({ preventScroll: true }));
  const cancelReply = useEffectEvent(() => onCancelReply?.());
  // What is being answered belongs to this chat; the next one must not show it for a moment.
  useLayoutEffect(() => () => cancelReply(), []);
  const replyId = replyTo?.id;
  useEffect(() => {
    if (replyId) focusNextFrame();
  }, [replyId]);
  useEffect(() => {
    if (!autoFocus) return undefined;
    const frame = requestAnimationFrame(() => {
      const field = textareaRef.current;
      if (canAutoFocus(field)) field?.focus({ preventScroll: true });
    });
    const release = isTouch ? undefined : registerTypeToFocus(textareaRef);
    return () => {
      cancelAnimationFrame(frame);
      release?.();
    };
  }, [autoFocus, isTouch]);

  const fail = (title: keyof typeof MESSAGES, description: string) =>
    void toast({ title: formatMessage(MESSAGES[title]), description, variant: 'destructive' });
  const reset = () => {
    draft.clear();
    setChoices(NO_CHOICES);
    setPicking(false);
    onCancelReply?.();
    focusNextFrame();
  };

  const quotesIn = (text: string) => findQuotedReferences(text).filter(({ value }) => !choices.plainLinks.has(value));
  /** `typed` is what the person gets back when it can't be sent. */
  const send = async (content: string, typed = content) => {
    if (!content || !user || content.length > MAX_COMPOSER_CHARS) return;
    const refusal = canSend?.();
    if (refusal) return fail('notSent', refusal);
    const tags = buildMessageTags(content, {
      groupId,
      relayUrl,
      sealed,
      me: user.pubkey,
      replyTo,
      quotes: quotesIn(content),
      emojis,
      roles: mentionRoles,
      pickedRoleIds: choices.roleIds,
    });
    reset();
    onSent?.();
    try {
      await sendOverride(content, tags);
    } catch (error) {
      draft.giveBack(typed);
      setChoices((current) => (current === NO_CHOICES ? choices : current));
      fail('notSent', isSignerAway(error) ? formatMessage(MESSAGES.signerDown) : relayRejectionText(error));
    }
  };

  const capabilities = new Set<SlashCapability>(onSlashAction && (canModerate ? ['thread', 'moderation'] : ['thread']));
  const replaceText = (text: string) => rich.handle.replaceRange(0, rich.display.length, text);
  useCommandClickListener((name) => replaceText(`/${name}`));
  useMentionListener(rich.handle.insertAtSelection);
  const runCommand = ({ arg, command }: ParsedSlashCommand, typed: string) =>
    runSlashCommand(
      command,
      arg,
      { canModerate, resolvePubkey: pubkeyFromMention },
      {
        send: (text) => send(text, typed),
        openMention: (prefix = '') => replaceText(`${prefix}@`),
        clearDraft: reset,
        onError: (text) => fail('commandFailed', text),
        onAction: async (action) => {
          try {
            await onSlashAction?.(action);
            reset();
          } catch {
            fail('commandFailed', formatMessage(MESSAGES.actionFailed));
          }
        },
      },
    );
  const submit = async () => {
    const trimmed = draft.text.trim();
    const content = config.stripTrackingParams ? stripTrackingParams(trimmed) : trimmed;
    const parsed = parseSlashCommand(content);
    await (parsed && isSupported(parsed.command, capabilities)
      ? runCommand(parsed, draft.text)
      : send(content, draft.text));
  };

  const onKeyDown = (event: KeyboardEvent) => {
    // Some browsers end the composing before they tell of the key that has ended it; then only the code 229 is left.
    if (event.nativeEvent.isComposing || event.keyCode === 229) return;
    const hasCommandKey = event.ctrlKey || event.metaKey;
    const isSendKey = sendOnEnterFor(config.sendOnEnter, isTouch) ? !event.shiftKey : hasCommandKey;
    if (event.key === 'Enter' && isSendKey) {
      event.preventDefault();
      void submit();
    } else if (event.key === 'Escape' && isPicking && !event.defaultPrevented) {
      event.preventDefault();
      setPicking(false);
    } else if (event.key === 'Escape' && replyTo && onCancelReply && !event.defaultPrevented) {
      event.preventDefault();
      onCancelReply();
    } else if (
      event.key === 'ArrowUp' &&
      !draft.text &&
      !replyTo &&
      !event.shiftKey &&
      !event.altKey &&
      !hasCommandKey
    ) {
      if (onEditLast?.()) event.preventDefault();
    }
  };
  const onInput = (event: FormEvent<HTMLTextAreaElement>) => {
    const { inputType } = event.nativeEvent as InputEvent;
    if (shouldSignalTyping(event.currentTarget.value, inputType)) onTyping?.();
  };

  const label = placeholder ?? formatMessage(MESSAGES.placeholder);
  const left = MAX_COMPOSER_CHARS - draft.text.length;
  const quotes = new Map(quotesIn(draft.text).map((quote) => [quote.value, quote]));
  return (
    <div ref={anchor as RefObject<HTMLDivElement | null>} className="composer-box">
      {replyTo && <ReplyPreviewBar event={replyTo} onCancel={onCancelReply} onJump={onJumpToReply} />}
      {quotes.size > 0 && (
        <div className="max-h-40 overflow-y-auto">
          {Array.from(quotes, ([value, quote]) => (
            <QuotePreviewBar
              key={value}
              quote={quote}
              onRemove={() => setChoices({ ...choices, plainLinks: new Set([...choices.plainLinks, value]) })}
            />
          ))}
        </div>
      )}
      <div className="flex items-end gap-0.5">
        <div className="relative flex min-w-0 flex-1">
          {!rich.display && (
            <div
              aria-hidden
              className="pointer-events-none absolute inset-x-2 top-1.75 truncate text-base text-muted-foreground touch:top-2.75"
            >
              {label}
            </div>
          )}
          <RichTextArea
            rich={rich}
            dir="auto"
            rows={1}
            aria-label={label}
            enterKeyHint={sendOnEnterFor(config.sendOnEnter, isTouch) ? 'send' : 'enter'}
            onKeyDown={onKeyDown}
            onInput={onInput}
            className="px-2 py-1.75 text-base touch:py-2.75"
          />
          {mentionPubkeys && (
            <MentionAutocomplete
              textareaRef={textareaRef}
              content={rich.display}
              restrictToPubkeys={mentionPubkeys}
              allowEveryone={canMentionEveryone}
              roles={mentionRoles}
              isMentionStart={rich.handle.isMentionStart}
              onInsertMention={({ end, replacement, start }) => rich.handle.replaceRange(start, end, replacement)}
              onPickRole={(id) => setChoices({ ...choices, roleIds: new Set([...choices.roleIds, id]) })}
            />
          )}
          <SlashCommandAutocomplete
            textareaRef={textareaRef}
            content={rich.display}
            canModerate={canModerate}
            capabilities={capabilities}
            onInsertCommand={({ end, replacement, start }) => rich.handle.replaceRange(start, end, replacement)}
            onRunCommand={(command) => void runCommand({ command, arg: '' }, draft.text)}
          />
          <EmojiShortcodeAutocomplete
            textareaRef={textareaRef}
            content={rich.display}
            onInsertEmoji={({ end, replacement, start }) => rich.handle.replaceRange(start, end, replacement)}
          />
        </div>
        <IconButton
          label={formatMessage(MESSAGES.emoji)}
          ref={emojiButtonRef}
          aria-expanded={isPicking}
          onClick={() => setPicking(!isPicking)}
          className="size-9 rounded-md touch:size-11"
        >
          <Smile className="size-5" />
        </IconButton>
        <IconButton
          label={formatMessage(MESSAGES.send)}
          disabled={!draft.text.trim()}
          // The text box keeps the focus, and a phone its keyboard.
          onMouseDown={(press) => press.preventDefault()}
          onClick={() => void submit()}
          className="size-9 rounded-md touch:size-11"
        >
          <SendHorizontal className="size-5" />
        </IconButton>
      </div>
      {draft.text.length > COUNT_FROM_CHARS && (
        <div className={cn('num pr-2 text-right text-xs text-muted-foreground', left <= 0 && 'text-destructive')}>
          {left}
        </div>
      )}
      <EmojiPanel
        open={isPicking}
        opener={emojiButtonRef}
        onClose={() => setPicking(false)}
        onInsert={rich.handle.insertAtSelection}
      />
    </div>
  );
}

const isSignerAway = (error: unknown): boolean =>
  error instanceof AggregateError || (error instanceof Error && /timed? ?out|abort/i.test(error.message));
