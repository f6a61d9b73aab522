// What a text box needs as soon as somebody writes: formatting, suggestions, commands, quotes, and sending.
import {
  useContext,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  type Dispatch,
  type Ref,
  type RefObject,
  type SetStateAction,
} from 'react';
import { useAppContext } from '#src/core/config/app-context.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { relayRejectionText } from '#src/core/relay/relay-rejection-text.ts';
import { stripTrackingParams } from '#src/core/urls/tracking-params.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useCustomEmojis } from '#src/personal/emoji/custom-emojis.ts';
import { toast } from '#src/shell/ui/toast.ts';
import { runSlashCommand } from '../timeline/panels/slash/run-slash-command.ts';
import { SlashCommandAutocomplete } from '../timeline/panels/slash/slash-command-autocomplete.tsx';
import {
  isSupported,
  parseSlashCommand,
  pubkeyFromMention,
  type ParsedSlashCommand,
  type SlashCapability,
} from '../timeline/panels/slash/slash-commands.ts';
import { NO_CHOICES, type Choices } from './choices.ts';
import { EmojiShortcodeAutocomplete } from './complete/emoji-shortcode-autocomplete.tsx';
import { completeTypedShortcode } from './complete/emoji-shortcodes.ts';
import { MentionAutocomplete, type MentionableRole } from './complete/mention-autocomplete.tsx';
import type { ComposerDraft } from './draft/use-composer-draft.ts';
import { buildMessageTags } from './message-tags.ts';
import { QuotePreviewBar } from './preview/quote-preview-bar.tsx';
import { ReplyPreviewBar, type ReplyPreviewBarProps } from './preview/reply-preview-bar.tsx';
import { findQuotedReferences } from './quoted-references.ts';
import { fieldHandlers, type FieldHandlers } from './text/field-handlers.ts';
import { FormatToolbar } from './text/format-toolbar.tsx';
import { PaintedText } from './text/painted-text.tsx';
import { useRichText } from './text/use-rich-text.ts';
import type { ChatWriting } from './types.ts';
import { useTextBoxHeight } from './use-text-box-height.ts';

const MESSAGES = messageDescriptorMap({
  notSent: { id: 'chatComposer.messageNotSent', defaultMessage: 'Message not sent' },
  signerDown: {
    id: 'chatComposer.signerDown',
    defaultMessage: "Couldn't reach your signer. Check your remote signer connection and try again.",
  },
  commandFailed: { id: 'chatComposer.commandFailed', defaultMessage: 'Command failed' },
  actionFailed: { id: 'chatComposer.actionFailed', defaultMessage: 'The action could not be completed.' },
});

const NO_ROLES: readonly MentionableRole[] = [];

/** A finished message, as it was typed. */
export interface Written {
  readonly text: string;
  /** Otherwise the box holds the next one already. */
  readonly isInBox: boolean;
}

/** What the box asks of its tools. */
export interface Writer extends FieldHandlers {
  readonly submit: (text: string) => void;
  readonly insert: (text: string) => void;
  readonly replaceAll: (text: string) => void;
}

interface ChoosingProps {
  readonly choices: Choices;
  readonly onChoose: Dispatch<SetStateAction<Choices>>;
}

export interface WritingToolsProps extends ChatWriting, ChoosingProps {
  readonly ref: Ref<Writer>;
  /** Of the box, which stands beside the tools in an `rt-field`. */
  readonly textareaRef: RefObject<HTMLTextAreaElement | null>;
  readonly draft: ComposerDraft;
  readonly maxLength: number;
  /** Messages that were finished before the tools were there. */
  readonly waiting: RefObject<string[]>;
  /** What was typed is on its way, and the next message begins. */
  readonly onDone: (written: Written) => void;
}

export function WritingTools({
  ref,
  textareaRef,
  draft,
  choices,
  onChoose,
  maxLength,
  waiting,
  onDone,
  canModerate = false,
  mentionRoles = NO_ROLES,
  ...chat
}: WritingToolsProps) {
  const { formatMessage } = useAppIntl();
  const { config } = useAppContext();
  const { user } = useContext(CurrentUserContext);
  const { emojis } = useCustomEmojis();
  const rich = useRichText({
    value: draft.text,
    onValueChange: draft.setText,
    textareaRef,
    maxLength,
    emojiUrl: (code) => emojis.find(({ shortcode }) => shortcode === code)?.url,
    completeEdit: (display, caret, previous) =>
      display.length === previous.length + 1 && display[caret - 1] === ':'
        ? completeTypedShortcode(display, caret, new Set(emojis.map(({ shortcode }) => shortcode)))
        : null,
  });
  useTextBoxHeight(textareaRef, rich.display, 'bar');

  /** What was written comes back. */
  const fail = (title: keyof typeof MESSAGES, description: string, written: Written) => {
    draft.giveBack(written.text);
    toast({ title: formatMessage(MESSAGES[title]), description, variant: 'destructive' });
  };
  const send = async (content: string, written: Written) => {
    if (!content || !user || content.length > maxLength) return draft.giveBack(written.text);
    const refusal = chat.canSend?.();
    if (refusal) return fail('notSent', refusal, written);
    const tags = buildMessageTags(content, {
      groupId: chat.groupId,
      relayUrl: chat.relayUrl,
      sealed: chat.sealed ?? false,
      me: user.pubkey,
      replyTo: chat.replyTo,
      quotes: quotesIn(content, choices),
      emojis,
      roles: mentionRoles,
      pickedRoleIds: choices.roleIds,
    });
    onDone(written);
    chat.onSent?.();
    try {
      await chat.sendOverride(content, tags);
      draft.forget(written.text);
    } catch (error) {
      onChoose((current) => (current === NO_CHOICES ? choices : current));
      fail('notSent', isSignerAway(error) ? formatMessage(MESSAGES.signerDown) : relayRejectionText(error), written);
    }
  };

  const { onSlashAction } = chat;
  const capabilities = new Set<SlashCapability>(onSlashAction && (canModerate ? ['thread', 'moderation'] : ['thread']));
  const replaceAll = (text: string) => rich.handle.replaceRange(0, rich.display.length, text);
  const runCommand = ({ arg, command }: ParsedSlashCommand, written: Written) => {
    const finish = () => {
      onDone(written);
      draft.forget(written.text);
    };
    return runSlashCommand(
      command,
      arg,
      { canModerate, resolvePubkey: pubkeyFromMention },
      {
        send: (text) => send(text, written),
        openMention: (prefix = '') => replaceAll(`${prefix}@`),
        clearDraft: finish,
        onError: (text) => fail('commandFailed', text, written),
        onAction: async (action) => {
          try {
            await onSlashAction?.(action);
            finish();
          } catch {
            fail('commandFailed', formatMessage(MESSAGES.actionFailed), written);
          }
        },
      },
    );
  };
  const submit = (written: Written) => {
    const trimmed = written.text.trim();
    const content = config.stripTrackingParams ? stripTrackingParams(trimmed) : trimmed;
    const parsed = parseSlashCommand(content);
    void (parsed && isSupported(parsed.command, capabilities) ? runCommand(parsed, written) : send(content, written));
  };

  useImperativeHandle(ref, () => ({
    ...fieldHandlers(rich),
    submit: (text) => submit({ text, isInBox: true }),
    insert: rich.handle.insertAtSelection,
    replaceAll,
  }));
  const submitWaiting = useEffectEvent(() => {
    for (const text of waiting.current.splice(0)) submit({ text, isInBox: false });
  });
  useEffect(() => submitWaiting(), []);

  return (
    <>
      <PaintedText rich={rich} />
      <FormatToolbar rich={rich} />
      {chat.mentionPubkeys && (
        <MentionAutocomplete
          textareaRef={textareaRef}
          content={rich.display}
          restrictToPubkeys={chat.mentionPubkeys}
          allowEveryone={chat.canMentionEveryone}
          roles={mentionRoles}
          isMentionStart={rich.handle.isMentionStart}
          onInsertMention={({ end, replacement, start }) => rich.handle.replaceRange(start, end, replacement)}
          onPickRole={(id) => onChoose({ ...choices, roleIds: new Set([...choices.roleIds, id]) })}
        />
      )}
      <SlashCommandAutocomplete
        textareaRef={textareaRef}
        content={rich.display}
        canModerate={canModerate}
        capabilities={capabilities}
        onInsertCommand={({ end, replacement, start }) => rich.handle.replaceRange(start, end, replacement)}
        onRunCommand={(command) => void runCommand({ command, arg: '' }, { text: draft.text, isInBox: true })}
      />
      <EmojiShortcodeAutocomplete
        textareaRef={textareaRef}
        content={rich.display}
        onInsertEmoji={({ end, replacement, start }) => rich.handle.replaceRange(start, end, replacement)}
      />
    </>
  );
}

export interface WritingPreviewsProps extends ChoosingProps, Pick<ReplyPreviewBarProps, 'onCancel' | 'onJump'> {
  readonly text: string;
  readonly replyTo: ChatWriting['replyTo'];
}

/** Above the box: what the message answers, and the events that it quotes. */
export function WritingPreviews({ text, replyTo, choices, onChoose, ...reply }: WritingPreviewsProps) {
  const quotes = new Map(quotesIn(text, choices).map((quote) => [quote.value, quote]));
  return (
    <>
      {replyTo && <ReplyPreviewBar event={replyTo} {...reply} />}
      {quotes.size > 0 && (
        <div className="max-h-40 overflow-y-auto">
          {Array.from(quotes, ([value, quote]) => (
            <QuotePreviewBar
              key={value}
              quote={quote}
              onRemove={() => onChoose({ ...choices, plainLinks: new Set([...choices.plainLinks, value]) })}
            />
          ))}
        </div>
      )}
    </>
  );
}

const quotesIn = (text: string, { plainLinks }: Choices) =>
  findQuotedReferences(text).filter(({ value }) => !plainLinks.has(value));

const isSignerAway = (error: unknown): boolean =>
  error instanceof AggregateError || (error instanceof Error && /timed? ?out|abort/i.test(error.message));
