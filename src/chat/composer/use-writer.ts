import { useContext, useLayoutEffect, useRef, type Dispatch, type RefObject, type SetStateAction } from 'react';
import { isSignerSilent } from '#src/accounts/signers/signer-silence.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { relayRejectionText } from '#src/core/relay/relay-rejection-text.ts';
import { endsInSameTask } from '#src/core/same-task.ts';
import { stripTrackingParams } from '#src/core/urls/tracking-params.ts';
import { lazyModule } from '#src/core/waves.ts';
import { messageDescriptorMap, type MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useCustomEmojis } from '#src/personal/emoji/custom-emojis.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import type { ParsedSlashCommand, SlashCapability, SlashCommand } from '../timeline/panels/slash/slash-commands.ts';
import type { Attached } from './attach/types.ts';
import { NO_CHOICES, type Choices } from './choices.ts';
import { completeTypedShortcode } from './complete/emoji-shortcodes.ts';
import type { ComposerDraft } from './draft/use-composer-draft.ts';
import type { NamedText } from './complete/typed-names.ts';
import { buildMessageTags, namesOtherEmoji } from './message-tags.ts';
import { findQuotedReferences, type QuoteEmbed } from './quoted-references.ts';
import { useRichText, type RichText } from './text/use-rich-text.ts';
import type { ChatWriting } from './types.ts';

type Commands = typeof import('../timeline/panels/slash/run-slash-command.ts');

/** Once loaded, commands run synchronously, so that no typing can come in between. */
let commands: Commands | undefined;
const loadCommands = lazyModule(
  'page',
  async () => (commands = await import('../timeline/panels/slash/run-slash-command.ts')),
);

function withCommands(act: (commands: Commands) => void, onFailure: () => void): void {
  if (commands) act(commands);
  else loadCommands().then(act, onFailure);
}

const MESSAGES = messageDescriptorMap({
  notSent: { id: 'chatComposer.messageNotSent', defaultMessage: 'Message not sent' },
  signerDown: {
    id: 'chatComposer.signerDown',
    defaultMessage: "Couldn't reach your signer. Check your remote signer connection and try again.",
  },
  commandFailed: { id: 'chatComposer.commandFailed', defaultMessage: 'Command failed' },
  actionFailed: { id: 'chatComposer.actionFailed', defaultMessage: 'The action could not be completed.' },
});

export interface WriterOptions {
  readonly textareaRef: RefObject<HTMLTextAreaElement | null>;
  readonly draft: ComposerDraft;
  readonly choices: Choices;
  readonly onChoose: Dispatch<SetStateAction<Choices>>;
  readonly maxLength: number;
  readonly attached: Attached;
  /** The message is being sent, and the composer is ready for the next one. */
  readonly onDone: (written: string) => void;
  /** Turns the text into a poll's question. */
  readonly onOpenPoll: () => void;
}

export interface Writer {
  /** For the text box. */
  readonly rich: RichText;
  /** Events that the text refers to and that will be shown below the message. */
  readonly quotes: readonly QuoteEmbed[];
  readonly capabilities: ReadonlySet<SlashCapability>;
  readonly submit: () => void;
  readonly runCommand: (command: SlashCommand) => void;
  readonly replaceAll: (text: string) => void;
  /** Sends a line that wasn't typed, with its own tags. */
  readonly sendLine: (line: string, tags: string[][]) => void;
  /**
   * Runs a typed line as a bot's command. Returns false if it isn't one, and `undefined` while that isn't known yet.
   */
  readonly botsRef: RefObject<((line: string) => boolean | undefined) | null>;
  /** Turns typed names into mentions; `undefined` while a name isn't known yet. */
  readonly namesRef: RefObject<((text: string) => NamedText | undefined) | null>;
}

/**
 * The lists needed to send a text may still be loading. The text waits for them in the text box, but only for a limited
 * time.
 */
const WAIT_STEP_MS = 100;
const WAIT_STEPS = 20;

/** Handles writing in a chat, from typing to sending a message or running a command. */
export function useWriter(chat: ChatWriting, options: WriterOptions): Writer {
  const { attached, choices, draft, maxLength, onChoose, onDone, textareaRef } = options;
  const { canModerate = false, onSlashAction } = chat;
  const { formatMessage } = useAppIntl();
  const withoutTracking = useSetting('stripTrackingParams');
  const { user } = useContext(CurrentUserContext);
  const { emojis, isLoading } = useCustomEmojis();
  const latest = useRef({ emojis, isLoading, text: draft.text });
  useLayoutEffect(() => {
    latest.current = { emojis, isLoading, text: draft.text };
  });
  const isWaiting = useRef(false);
  const rich = useRichText({
    value: draft.text,
    onValueChange: draft.setText,
    textareaRef,
    emojiUrl: (code) => emojis.find(({ shortcode }) => shortcode === code)?.url,
    completeEdit: (display, caret, previous) =>
      display.length === previous.length + 1 && display[caret - 1] === ':'
        ? completeTypedShortcode(display, caret, new Set(emojis.map(({ shortcode }) => shortcode)))
        : null,
  });
  const quotesIn = (text: string) => findQuotedReferences(text).filter(({ value }) => !choices.plainLinks.has(value));

  /** Restores the text and reports the error. */
  const fail = (title: MessageDescriptor, description: string, written: string) => {
    draft.giveBack(written);
    toast({ title: formatMessage(title), description, variant: 'destructive' });
  };
  const botsRef: Writer['botsRef'] = useRef(null);
  const namesRef: Writer['namesRef'] = useRef(null);
  const send = async (content: string, written: string, ownTags: string[][] = []) => {
    // Checks the written text without the files' URLs, which the user doesn't see in it.
    if (!content || !user || written.trim().length > maxLength) return draft.giveBack(written);
    const refusal = chat.canSend?.();
    if (refusal) return fail(MESSAGES.notSent, refusal, written);
    const tags = buildMessageTags(content, {
      groupId: chat.groupId,
      relayUrl: chat.relayUrl,
      sealed: chat.sealed ?? false,
      me: user.pubkey,
      replyTo: chat.replyTo,
      quotes: quotesIn(content),
      emojis: latest.current.emojis,
      attachmentTags: attached.tagsIn(content),
      carriedTags: choices.carriedTags,
      roles: chat.mentionRoles ?? [],
      pickedRoleIds: choices.roleIds,
    });
    const sending = chat.sendOverride(content, [...tags, ...ownTags]);
    let bringBack = () => {};
    try {
      // The message leaves before the text box renders again, so that others see it sooner. If it is rejected
      // immediately, the text stays in the box.
      await endsInSameTask(sending);
      bringBack = attached.handOver(content);
      onDone(written);
      chat.onSent?.();
      await sending;
      // The sent text can differ from that in the text box, for instance if a command was selected from the list.
      draft.forget(draft.text);
    } catch (error) {
      bringBack();
      onChoose((current) => (current === NO_CHOICES ? choices : current));
      fail(
        MESSAGES.notSent,
        isSignerAway(error) ? formatMessage(MESSAGES.signerDown) : relayRejectionText(error),
        written,
      );
    }
  };

  const capabilities = new Set<SlashCapability>(onSlashAction && (canModerate ? ['thread', 'moderation'] : ['thread']));
  if (chat.sendPoll) capabilities.add('poll');
  const replaceAll = (text: string) => rich.handle.replaceRange(0, rich.display.length, text);
  const runCommand = ({ pubkeyFromMention, runSlashCommand }: Commands, { arg, command }: ParsedSlashCommand) => {
    const written = draft.text;
    const finish = () => {
      onDone(written);
      draft.forget(written);
    };
    void runSlashCommand(
      command,
      arg,
      { canModerate, resolvePubkey: pubkeyFromMention },
      {
        isAllowed: ({ name }) => chat.commands?.names.has(name) ?? true,
        send: (text) => send(text, written),
        openMention: (prefix = '') => replaceAll(`${prefix}@`),
        clearDraft: finish,
        onError: (text) => fail(chat.commands?.refusal ?? MESSAGES.commandFailed, text, written),
        onAction: async (action) => {
          if (action.kind === 'openPoll') {
            replaceAll('');
            return options.onOpenPoll();
          }
          try {
            await onSlashAction?.(action);
            finish();
          } catch {
            fail(MESSAGES.commandFailed, formatMessage(MESSAGES.actionFailed), written);
          }
        },
      },
    );
  };
  const submit = () => {
    if (isWaiting.current) return;
    const written = draft.text;
    const trimmed = written.trim();
    const content = withoutTracking ? stripTrackingParams(trimmed) : trimmed;
    /** Acts synchronously if possible, so that no typing can come in between. */
    const whenKnown = <Found>(find: () => Found | undefined, act: (found?: Found) => void, steps = WAIT_STEPS) => {
      const found = find();
      isWaiting.current = found === undefined && steps > 0 && latest.current.text.startsWith(written);
      if (isWaiting.current) setTimeout(whenKnown, WAIT_STEP_MS, find, act, steps - 1);
      else if (found !== undefined || steps === 0) act(found);
    };
    const asTyped: NamedText = { content, tags: [] };
    const isNameless = !chat.mentionPubkeys || namesRef.current !== null || !/(^|\s)@\S/.test(content);
    const sendAsText = () =>
      whenKnown(
        () => {
          if (latest.current.isLoading && namesOtherEmoji(content, latest.current.emojis)) return undefined;
          return isNameless ? asTyped : namesRef.current?.(content);
        },
        (named = asTyped) => void send(withUrls(named.content, attached.urls), written, named.tags),
      );
    if (!content.startsWith('/') || attached.urls.length > 0) return sendAsText();
    // An ordinary text can also begin with a slash, and must be sent even if the command code can't be loaded.
    withCommands((commands) => {
      const typed = commands.findTypedCommand(content, chat.commands ? undefined : capabilities);
      if (typed) runCommand(commands, typed);
      else {
        whenKnown(
          () => (chat.bots ? botsRef.current?.(content) : false),
          (isTaken) => isTaken || sendAsText(),
        );
      }
    }, sendAsText);
  };
  const failCommand = () => fail(MESSAGES.commandFailed, formatMessage(MESSAGES.actionFailed), draft.text);
  return {
    rich,
    quotes: quotesIn(draft.text),
    capabilities,
    submit,
    runCommand: (command) => withCommands((commands) => runCommand(commands, { command, arg: '' }), failCommand),
    replaceAll,
    sendLine: (line, tags) => void send(line, line, tags),
    botsRef,
    namesRef,
  };
}

/** Adds each URL on its own line, unless the text already contains it. */
const withUrls = (text: string, urls: readonly string[]): string =>
  [text, ...urls.filter((url) => !text.includes(url))].filter(Boolean).join('\n');

/** An `AbortError` says that the user has cancelled the signature. */
const isSignerAway = (error: unknown): boolean =>
  error instanceof AggregateError || isSignerSilent(error) || (error instanceof Error && error.name === 'TimeoutError');
