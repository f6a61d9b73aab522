'use no memo';

// The composer of every kind of chat: a text box with its draft, and everything needed to send it. Further tools load a
// moment later.
import { Plus, SendHorizontal } from 'lucide-react';
import {
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
  type FormEvent,
  type KeyboardEvent,
  type RefObject,
} from 'react';
import { useSetting } from '#src/core/config/use-setting.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { EarlyButton } from '#src/shell/ui/parts/early-button.tsx';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { useIsPageComplete } from '#src/shell/ui/parts/page-wave.ts';
import { useMentionListener } from '#src/shell/ui/people/mention-listeners.ts';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { sendOnEnterFor } from '#src/chat/render/text/send-on-enter.ts';
import { useCommandClickListener } from '../timeline/message/command-clicks.ts';
import { useComposerAnchor } from '../timeline/message/menu/composer-anchor.ts';
import { NOTHING_ATTACHED, STORED_FILES } from './attach/types.ts';
import type { AttachmentIntake } from './attach/attaching.tsx';
import type { Attachments } from './attach/use-attachments.tsx';
import { NO_CHOICES } from './choices.ts';
import { composerKeyOf, hasLastingFiles } from './draft/composer-drafts.ts';
import { useComposerDraft } from './draft/use-composer-draft.ts';
import { filledOptions, MIN_POLL_OPTIONS } from './polls/poll-draft.ts';
import { usePollDraft } from './polls/use-poll-draft.ts';
import { PollEditor, WritingPreviews } from './prepare-composer.ts';
import { HAS_GIF_SEARCH } from './panels/lazy-gif-picker.ts';
import { PickerButtons, type PickerTab } from './panels/picker-buttons.tsx';
import { fieldHandlers } from './text/field-handlers.ts';
import './text/rich-text.css';
import { canAutoFocus, registerTypeToFocus } from './text/type-to-focus.ts';
import type { ChatWriting } from './types.ts';
import { shouldSignalTyping } from '../typing/typing-rules.ts';
import { useTextBoxHeight } from './use-text-box-height.ts';
import { useWriter } from './use-writer.ts';

const WritingTools = lazyPart('page', async () => (await import('./writing-tools.tsx')).WritingTools);
const Attaching = lazyPart('page', async () => (await import('./attach/attaching.tsx')).Attaching);
const VoiceMessages = lazyPart('page', async () => (await import('./voice/voice-messages.tsx')).VoiceMessages);
const DocumentButtons = lazyPart('page', async () => (await import('./document-buttons.tsx')).DocumentButtons);
const PickerPanel = lazyPart('page', async () => (await import('./panels/picker-panel.tsx')).PickerPanel);

const MESSAGES = messageDescriptorMap({
  placeholder: { id: 'chatComposer.placeholder', defaultMessage: 'Message this channel…' },
  attach: { id: 'chatComposer.attach', defaultMessage: 'Attach' },
  send: { id: 'chatComposer.sendMessage', defaultMessage: 'Send message' },
  askQuestion: { id: 'chatComposer.askQuestion', defaultMessage: 'Ask a question…' },
  publishPoll: { id: 'chatComposer.publishPoll', defaultMessage: 'Publish poll' },
  uploading: { id: 'chatComposer.uploading', defaultMessage: 'Uploading attachment' },
});

const MAX_COMPOSER_CHARS = 5_000;
const COUNT_FROM_CHARS = 4_000;

export interface ChatComposerProps extends ChatWriting {
  readonly onCancelReply?: (() => void) | undefined;
  readonly onJumpToReply?: ((id: string) => void) | undefined;
  readonly onTyping?: (() => void) | undefined;
  /** Opens the user's last message for editing. Returns false if there is none. */
  readonly onEditLast?: (() => boolean) | undefined;
  /** Called on Escape if the text box is empty. */
  readonly onLeave?: (() => void) | undefined;
  readonly placeholder?: string | undefined;
  /** Distinguishes several composers of the same chat. */
  readonly draftScope?: string | undefined;
  readonly autoFocus?: boolean | undefined;
  /** The chat's path, which receives shared and forwarded content. */
  readonly shareRoute?: string | undefined;
  /** For longer texts: enlarges the text box and adds a submit button with this label below it. */
  readonly submitLabel?: string | undefined;
  /** With `submitLabel`: adds a cancel button. */
  readonly onCancel?: (() => void) | undefined;
  /** Enter always starts a new line, whatever the user's setting for chats is. */
  readonly hasLines?: boolean | undefined;
}

/** Each chat gets a new composer with its own draft. */
export function ChatComposer(props: ChatComposerProps) {
  const key = composerKeyOf(props.relayUrl, props.groupId, props.draftScope);
  return <Composer key={key} composerKey={key} {...props} />;
}

function Composer({ composerKey, ...props }: ChatComposerProps & { readonly composerKey: string }) {
  const { autoFocus = false, onCancelReply, onEditLast, onTyping, replyTo, submitLabel } = props;
  const { formatMessage } = useAppIntl();
  const isTouch = useIsCoarsePointer();
  const sendsOnEnter = sendOnEnterFor(useSetting('sendOnEnter'), isTouch) && !props.hasLines;
  const maxLength = submitLabel ? Infinity : MAX_COMPOSER_CHARS;
  const draft = useComposerDraft(composerKey);
  const [choices, setChoices] = useState(NO_CHOICES);
  const [picking, setPicking] = useState<PickerTab | false>(false);
  const [attached, setAttached] = useState(() => (hasLastingFiles(composerKey) ? STORED_FILES : NOTHING_ATTACHED));
  const { poll: kept, setPoll, clear: clearPoll } = usePollDraft(composerKey);
  const poll = { ...kept, isOpen: kept.isOpen && props.sendPoll !== undefined };
  const publishPollRef = useRef<() => void>(null);
  const isPageComplete = useIsPageComplete();
  const [tray, setTray] = useState<HTMLElement | null>(null);
  const textareaRef = useRef<HTMLTextAreaElement>(null);
  const pickerButtonsRef = useRef<HTMLDivElement>(null);
  const intakeRef = useRef<AttachmentIntake>(null);
  const anchor = useComposerAnchor();

  const focusNextFrame = () => void requestAnimationFrame(() => textareaRef.current?.focus({ preventScroll: true }));
  const finish = () => {
    setPicking(false);
    onCancelReply?.();
    focusNextFrame();
  };
  const addPicture: Attachments['addRemoteImage'] = (...picture) => {
    intakeRef.current?.addRemoteImage(...picture);
    setPicking(false);
    focusNextFrame();
  };
  const writer = useWriter(props, {
    textareaRef,
    draft,
    attached,
    choices,
    onChoose: setChoices,
    maxLength,
    onDone: (written) => {
      draft.clear(written);
      setChoices(NO_CHOICES);
      finish();
    },
    onOpenPoll: () => setPoll({ ...poll, isOpen: true }),
  });
  const { quotes, replaceAll, rich } = writer;
  const left = maxLength - draft.text.trim().length;
  const submit = () => {
    if (attached.isPending || left < 0) return;
    if (poll.isOpen) publishPollRef.current?.();
    else writer.submit();
  };
  const isReady = poll.isOpen
    ? draft.text.trim() && !poll.isPublishing && filledOptions(poll).length >= MIN_POLL_OPTIONS
    : draft.text.trim() || attached.urls.length > 0;
  const isEmpty = !draft.text && attached === NOTHING_ATTACHED;
  const handlers = fieldHandlers(rich);
  const insert = rich.handle.insertAtSelection;
  useTextBoxHeight(textareaRef, rich.display, submitLabel ? 'document' : 'bar');
  useCommandClickListener((name) => replaceAll(`/${name}`));
  useMentionListener(insert);

  const cancelReply = useEffectEvent(() => onCancelReply?.());
  // The reply belongs to this chat. The next one must not show it even for a moment.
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

  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    if (handlers.onKeyDown(event)) return;
    // Some browsers end the composition before they report the key that ended it. Only the key code 229 identifies it
    // then.
    if (event.nativeEvent.isComposing || event.keyCode === 229) return;
    const hasCommandKey = event.ctrlKey || event.metaKey;
    const isSendKey = sendsOnEnter ? !event.shiftKey : hasCommandKey;
    const close = poll.isOpen
      ? () => setPoll({ ...poll, isOpen: false })
      : picking
        ? () => setPicking(false)
        : (replyTo && onCancelReply) || ((isEmpty || submitLabel) && props.onLeave);
    if (event.key === 'Enter' && isSendKey) {
      event.preventDefault();
      submit();
    } else if (event.key === 'Escape' && close && !event.defaultPrevented) {
      event.preventDefault();
      close();
    } else if (
      event.key === 'ArrowUp' &&
      isEmpty &&
      !poll.isOpen &&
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

  // On a phone, the text takes the place of a button.
  const isCrowded = isTouch && !isEmpty;
  const canAttach = props.attachments !== undefined && props.attachments.refusal === undefined;
  const hasGifs = canAttach && HAS_GIF_SEARCH;
  const label = poll.isOpen
    ? formatMessage(MESSAGES.askQuestion)
    : (props.placeholder ?? formatMessage(MESSAGES.placeholder));
  return (
    <div ref={anchor as RefObject<HTMLDivElement | null>} className="composer-box relative">
      {(replyTo || quotes.length > 0) && (
        <SeldomPart>
          <WritingPreviews
            quotes={quotes}
            replyTo={replyTo}
            onCancel={onCancelReply}
            onJump={props.onJumpToReply}
            onRemoveQuote={(value) => setChoices({ ...choices, plainLinks: new Set([...choices.plainLinks, value]) })}
          />
        </SeldomPart>
      )}
      <div ref={setTray} className={cn(attached === STORED_FILES && 'min-h-28.5 md:min-h-32.5')} />
      <div
        className={cn(
          'flex gap-0.5 in-[.composer-box:has([data-instead-of-text])]:hidden',
          submitLabel ? 'flex-wrap items-center' : 'items-end',
        )}
      >
        {props.attachments && (
          <EarlyButton
            label={formatMessage(MESSAGES.attach)}
            icon={<Plus className="size-5" />}
            className="size-9 flex-none rounded-md touch:size-11"
          >
            <Attaching
              {...props.attachments}
              area={anchor}
              tray={tray}
              draft={draft}
              composerKey={composerKey}
              intakeRef={intakeRef}
              offering={{
                bots: props.bots,
                offers: props.offers,
                isPoll: poll.isOpen,
                onTogglePoll:
                  props.sendPoll &&
                  (() => {
                    setPoll({ ...poll, isOpen: !poll.isOpen });
                    focusNextFrame();
                  }),
                isEmpty,
                onOpenCommands: () => replaceAll('/'),
                onOpenGames: () => setPicking('games'),
              }}
              onChange={setAttached}
              onPicked={focusNextFrame}
              shareRoute={props.shareRoute}
              onShared={(text, carriedTags) => {
                draft.setText((current) => [current, text].filter(Boolean).join('\n'));
                setChoices((current) => ({ ...current, carriedTags: [...current.carriedTags, ...carriedTags] }));
                focusNextFrame();
              }}
            />
          </EarlyButton>
        )}
        <div
          className={cn(
            'relative flex min-w-0 flex-1 first:ms-1.5 touch:first:ms-2.5',
            submitLabel && '-order-1 ms-0.5 basis-full touch:ms-1.5',
          )}
        >
          {!draft.text && (
            <div
              aria-hidden
              className="pointer-events-none absolute inset-x-1.5 top-1.75 truncate text-base text-muted-foreground touch:inset-x-0.5 touch:top-2.75 touch:text-[1rem]"
            >
              {label}
            </div>
          )}
          <div className="rt-field">
            <textarea
              {...handlers}
              ref={textareaRef}
              dir="auto"
              rows={1}
              // Otherwise, browsers store the text in their session files, which a logout doesn't delete.
              autoComplete="off"
              aria-label={label}
              enterKeyHint={sendsOnEnter ? 'send' : 'enter'}
              onKeyDown={onKeyDown}
              onInput={onInput}
              // Its text is aligned with that of the messages.
              className="px-1.5 py-1.75 text-base touch:px-0.5 touch:py-2.75"
            />
            <LaterPart>
              <WritingTools
                {...props}
                writer={writer}
                textareaRef={textareaRef}
                place={tray}
                onPickRole={(id) => setChoices({ ...choices, roleIds: new Set([...choices.roleIds, id]) })}
              />
            </LaterPart>
          </div>
        </div>
        <PickerButtons
          tab={picking}
          onChange={setPicking}
          hasGifs={hasGifs}
          isCollapsed={isCrowded}
          buttonsRef={pickerButtonsRef}
        />
        {canAttach && !submitLabel && (
          <LaterPart>
            <VoiceMessages
              chat={props}
              composerKey={composerKey}
              isOffered={isEmpty && !poll.isOpen}
              place={tray}
              onSent={finish}
            />
          </LaterPart>
        )}
        {submitLabel ? (
          <SeldomPart place={<span className="h-11" />}>
            <DocumentButtons
              submitLabel={submitLabel}
              isReady={Boolean(isReady)}
              isBusy={attached.isPending}
              onCancel={props.onCancel}
              onSubmit={submit}
            />
          </SeldomPart>
        ) : (
          <IconButton
            label={formatMessage(
              attached.isPending ? MESSAGES.uploading : poll.isOpen ? MESSAGES.publishPoll : MESSAGES.send,
            )}
            disabled={attached.isPending || left < 0 || !isReady}
            // Keeps the focus in the text box, and the keyboard of a phone open.
            onMouseDown={(press) => press.preventDefault()}
            onClick={submit}
            className="size-9 rounded-md touch:size-11 [[data-microphone]+&]:hidden"
          >
            {attached.isPending || poll.isPublishing ? (
              <Spinner className="size-5" />
            ) : (
              <SendHorizontal className="size-5" />
            )}
          </IconButton>
        )}
      </div>
      {!submitLabel && draft.text.length > COUNT_FROM_CHARS && (
        <div className={cn('num pr-2 text-right text-xs', left < 0 ? 'text-destructive' : 'text-muted-foreground')}>
          {left}
        </div>
      )}
      {props.sendPoll && (poll.isOpen || isPageComplete) && (
        <SeldomPart>
          <PollEditor
            poll={poll}
            onChange={setPoll}
            text={draft.text}
            publishRef={publishPollRef}
            canSend={props.canSend}
            sendPoll={props.sendPoll}
            // Attached files aren't part of the poll, and wait for the next message.
            onPublished={() => {
              draft.clear();
              draft.forget(draft.text);
              setChoices(NO_CHOICES);
              clearPoll();
              finish();
            }}
          />
        </SeldomPart>
      )}
      <LaterPart>
        <PickerPanel
          tab={picking}
          onChange={setPicking}
          openers={pickerButtonsRef}
          hasGifTab={isCrowded && hasGifs}
          onInsert={insert}
          onPickSticker={canAttach ? ({ url }) => addPicture(url, 'image/webp') : undefined}
          onPickGame={(game) => {
            setPicking(false);
            intakeRef.current?.addGame(game);
          }}
          onPickGif={({ height, url, width }) => addPicture(url, 'image/gif', `${width}x${height}`)}
        />
      </LaterPart>
    </div>
  );
}
