// Where people write, in every kind of chat: a text box with its draft. Whoever only reads needs no more. What writing
// takes beside it, up to the sending, are the `WritingTools`, which come at the first sign of a writer.
import { SendHorizontal, Smile } from 'lucide-react';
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
import { useAppContext } from '#src/core/config/app-context.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/icon-button.tsx';
import { useMentionListener } from '#src/shell/ui/people/mention-listeners.ts';
import { toast } from '#src/shell/ui/toast.ts';
import { sendOnEnterFor } from '#src/chat/render/text/send-on-enter.ts';
import { useCommandClickListener } from '../timeline/message/command-clicks.ts';
import { useComposerAnchor } from '../timeline/message/menu/composer-anchor.ts';
import { NO_CHOICES } from './choices.ts';
import { composerKeyOf } from './draft/composer-drafts.ts';
import { useComposerDraft } from './draft/use-composer-draft.ts';
import './text/rich-text.css';
import { canAutoFocus, registerTypeToFocus } from './text/type-to-focus.ts';
import type { ChatWriting } from './types.ts';
import { shouldSignalTyping } from './typing/typing-rules.ts';
import { useTextBoxHeight } from './use-text-box-height.ts';
import { useWritingTools } from './use-writing-tools.ts';
import type { Writer, Written } from './writing-tools.tsx';

const MESSAGES = messageDescriptorMap({
  placeholder: { id: 'chatComposer.placeholder', defaultMessage: 'Message this channel…' },
  send: { id: 'chatComposer.sendMessage', defaultMessage: 'Send message' },
  emoji: { id: 'chatComposer.emoji', defaultMessage: 'Emoji' },
  notSent: { id: 'chatComposer.messageNotSent', defaultMessage: 'Message not sent' },
  notLoaded: {
    id: 'chatComposer.toolsNotLoaded',
    defaultMessage: "Part of the program couldn't be loaded. Check your connection and try again.",
  },
});

const MAX_COMPOSER_CHARS = 5_000;
const COUNT_FROM_CHARS = 4_000;

export interface ChatComposerProps extends ChatWriting {
  readonly onCancelReply?: (() => void) | undefined;
  readonly onJumpToReply?: ((id: string) => void) | undefined;
  readonly onTyping?: (() => void) | undefined;
  /** Opens the writer's last message for a change; false when there is none. */
  readonly onEditLast?: (() => boolean) | undefined;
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

function Composer({ composerKey, ...props }: ChatComposerProps & { readonly composerKey: string }) {
  const { autoFocus = false, onCancelReply, onEditLast, onTyping, replyTo } = props;
  const { formatMessage } = useAppIntl();
  const { config } = useAppContext();
  const isTouch = useIsCoarsePointer();
  const draft = useComposerDraft(composerKey);
  const [choices, setChoices] = useState(NO_CHOICES);
  const [isPicking, setPicking] = useState(false);
  const textareaRef = useRef<HTMLTextAreaElement>(null);
  const emojiButtonRef = useRef<HTMLButtonElement>(null);
  const anchor = useComposerAnchor();

  const writer = useRef<Writer>(null);
  /** Messages that were finished before there was anything to send them. */
  const waiting = useRef<string[]>([]);
  /** The editor of a message comes with the tools. Letters typed until then would land in a new message. */
  const wantsToEdit = useRef(false);
  const [isComposing, setComposing] = useState(false);
  const takeBack = (): boolean => {
    const texts = waiting.current.splice(0);
    if (texts.length > 0) draft.giveBack(texts.join('\n'));
    return texts.length > 0;
  };
  const { tools, isAwaited, wantTools } = useWritingTools({
    isComposing,
    onFailure: () => {
      wantsToEdit.current = false;
      if (!takeBack()) return;
      toast({
        title: formatMessage(MESSAGES.notSent),
        description: formatMessage(MESSAGES.notLoaded),
        variant: 'destructive',
      });
    },
  });
  const leave = useEffectEvent(takeBack);
  useEffect(() => () => void leave(), []);
  const editLastNow = useEffectEvent(() => {
    const isStillHere = document.activeElement === textareaRef.current && !draft.text;
    if (wantsToEdit.current && isStillHere) onEditLast?.();
  });
  useEffect(() => {
    if (tools) editLastNow();
  }, [tools]);
  const wantToolsNow = useEffectEvent(wantTools);
  const isWriting = draft.text !== '' || replyTo !== undefined;
  useEffect(() => {
    if (isWriting) wantToolsNow();
  }, [isWriting]);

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

  const write = (text: string) => {
    draft.setText(text);
    focusNextFrame();
  };
  const insert = (text: string) => (writer.current ? writer.current.insert(text) : write(draft.text + text));
  useCommandClickListener((name) => (writer.current?.replaceAll ?? write)(`/${name}`));
  useMentionListener(insert);
  const submit = () => {
    if (writer.current) return writer.current.submit(draft.text);
    if (!draft.text.trim()) return undefined;
    waiting.current.push(draft.text);
    wantsToEdit.current = false;
    draft.clear();
    setComposing(false);
    return wantTools();
  };
  const beginNext = ({ isInBox }: Written) => {
    if (isInBox) draft.clear();
    setChoices(NO_CHOICES);
    setPicking(false);
    onCancelReply?.();
    focusNextFrame();
  };

  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    if (writer.current?.onKeyDown(event)) return;
    // Some browsers end the composing before they tell of the key that has ended it; then only the code 229 is left.
    if (event.nativeEvent.isComposing || event.keyCode === 229) return;
    const hasCommandKey = event.ctrlKey || event.metaKey;
    const isSendKey = sendOnEnterFor(config.sendOnEnter, isTouch) ? !event.shiftKey : hasCommandKey;
    if (event.key === 'Enter' && isSendKey) {
      event.preventDefault();
      submit();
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
      wantsToEdit.current = !tools;
      if (!tools || onEditLast?.()) event.preventDefault();
    }
  };
  const onInput = (event: FormEvent<HTMLTextAreaElement>) => {
    const { inputType } = event.nativeEvent as InputEvent;
    if (shouldSignalTyping(event.currentTarget.value, inputType)) onTyping?.();
  };

  // Nobody reads the reference that stands for a name, and soon the name stands there.
  const isHidden = isAwaited && draft.text.includes('nostr:');
  const label = props.placeholder ?? formatMessage(MESSAGES.placeholder);
  const left = MAX_COMPOSER_CHARS - draft.text.length;
  const choosing = { choices, onChoose: setChoices };
  return (
    <div ref={anchor as RefObject<HTMLDivElement | null>} className="composer-box">
      {tools && (
        <tools.WritingPreviews
          {...choosing}
          text={draft.text}
          replyTo={replyTo}
          onCancel={onCancelReply}
          onJump={props.onJumpToReply}
        />
      )}
      <div className="flex items-end gap-0.5">
        <div className="relative flex min-w-0 flex-1">
          {!draft.text && (
            <div
              aria-hidden
              className="pointer-events-none absolute inset-x-2 top-1.75 truncate text-base text-muted-foreground touch:top-2.75"
            >
              {label}
            </div>
          )}
          <div className="rt-field">
            <textarea
              ref={textareaRef}
              dir="auto"
              rows={1}
              maxLength={tools ? undefined : MAX_COMPOSER_CHARS}
              aria-label={label}
              enterKeyHint={sendOnEnterFor(config.sendOnEnter, isTouch) ? 'send' : 'enter'}
              onKeyDown={onKeyDown}
              onInput={onInput}
              onChange={(event) => {
                if (writer.current) writer.current.onChange(event);
                else draft.setText(event.currentTarget.value);
              }}
              onCopy={(event) => writer.current?.onCopy(event)}
              onCut={(event) => writer.current?.onCut(event)}
              onCompositionStart={(event) => {
                writer.current?.onCompositionStart(event);
                setComposing(true);
              }}
              onCompositionEnd={(event) => {
                writer.current?.onCompositionEnd(event);
                setComposing(false);
              }}
              className={cn('px-2 py-1.75 text-base touch:py-2.75', isHidden && 'text-transparent')}
            />
            {tools ? (
              <tools.WritingTools
                {...props}
                {...choosing}
                ref={writer}
                textareaRef={textareaRef}
                draft={draft}
                maxLength={MAX_COMPOSER_CHARS}
                waiting={waiting}
                onDone={beginNext}
              />
            ) : (
              <PlainText textareaRef={textareaRef} text={draft.text} isHidden={isHidden} />
            )}
          </div>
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
          onClick={submit}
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
      {tools && (
        <tools.EmojiPanel
          open={isPicking}
          opener={emojiButtonRef}
          onClose={() => setPicking(false)}
          onInsert={insert}
        />
      )}
    </div>
  );
}

interface PlainTextProps {
  readonly textareaRef: RefObject<HTMLTextAreaElement | null>;
  readonly text: string;
  readonly isHidden: boolean;
}

/** Keeps the text box in step with the draft until there are tools to do it. */
function PlainText({ textareaRef, text, isHidden }: PlainTextProps) {
  useLayoutEffect(() => {
    if (textareaRef.current && textareaRef.current.value !== text) textareaRef.current.value = text;
  }, [textareaRef, text]);
  useTextBoxHeight(textareaRef, isHidden ? '' : text, 'bar');
  return null;
}
