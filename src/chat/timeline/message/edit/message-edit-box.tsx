'use no memo';

import { useEffect, useLayoutEffect, useRef, useState, type KeyboardEvent } from 'react';
import { BoundedMap } from '#src/core/bounded-map.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { emojiTagMap, useCustomEmojis } from '#src/personal/emoji/custom-emojis.ts';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { RichTextArea } from '#src/chat/composer/text/rich-text-area.tsx';
import { useRichText } from '#src/chat/composer/text/use-rich-text.ts';
import { useTextBoxHeight } from '#src/chat/composer/use-text-box-height.ts';
import { useComposerAnchor } from '../menu/composer-anchor.ts';

const MESSAGES = messageDescriptorMap({
  edit: { id: 'chatMessage.edit', defaultMessage: 'Edit message' },
  hint: { id: 'messageEditBox.hint', defaultMessage: 'escape to cancel · enter to save' },
});

interface EditedText {
  /** The message's text when this was typed. */
  readonly content: string;
  readonly text: string;
}

/** Unfinished edits by message id: the editor's row may be unmounted meanwhile, by switching channels or scrolling. */
const unfinished = new BoundedMap<string, EditedText>(20);

export interface MessageEditBoxProps {
  /** The message's id. */
  readonly id: string;
  /** The message's current text. If it changes, it replaces what the user has typed. */
  readonly content: string;
  /** The text to start with instead, after a failed edit. */
  readonly initialText?: string | undefined;
  readonly tags: readonly (readonly string[])[];
  readonly sendOnEnter: boolean;
  readonly onSubmit: (text: string) => void;
  readonly onCancel: () => void;
}

/** Replaces the text of an own message while it is being edited. */
export function MessageEditBox(props: MessageEditBoxProps) {
  const { id, content, initialText, tags, sendOnEnter, onSubmit, onCancel } = props;
  const { formatMessage } = useAppIntl();
  const { emojis } = useCustomEmojis();
  const whole = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLTextAreaElement>(null);
  const [edited, setEdited] = useState((): EditedText => {
    const left = unfinished.get(id);
    return left?.content === content ? left : { content, text: initialText ?? content };
  });
  if (edited.content !== content) setEdited({ content, text: content });
  const { text } = edited;
  const rich = useRichText({
    value: text,
    onValueChange: (next) => {
      if (unfinished.size === 0) registerExitReset('unfinished edits', () => unfinished.clear());
      unfinished.renew(id, { content, text: next });
      setEdited({ content, text: next });
    },
    textareaRef: field,
    emojiUrl: (shortcode) =>
      emojiTagMap(tags).get(shortcode) ?? emojis.find((emoji) => emoji.shortcode === shortcode)?.url,
  });

  useLayoutEffect(() => {
    field.current?.focus();
    field.current?.setSelectionRange(field.current.value.length, field.current.value.length);
  }, []);
  useTextBoxHeight(field, rich.display, 'bar');
  useEffect(() => {
    let frame = 0;
    // Scrolls after the list has restored its scroll position, which can push the editor out of view.
    const show = () => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => {
        frame = requestAnimationFrame(() => whole.current?.scrollIntoView({ block: 'nearest' }));
      });
    };
    // An opening keyboard covers half of the list. When it closes, a user who is reading elsewhere must not be scrolled
    // back.
    const onResize = () => whole.current?.contains(document.activeElement) && show();
    show();
    window.addEventListener('resize', onResize);
    return () => {
      cancelAnimationFrame(frame);
      window.removeEventListener('resize', onResize);
    };
  }, []);

  const composer = useComposerAnchor();
  const isTouch = useIsCoarsePointer();
  /** Returns the focus to the composer, except on phones, where that would only keep the keyboard open. */
  const end = (act: () => void) => {
    unfinished.delete(id);
    act();
    if (!isTouch) composer.current?.querySelector('textarea')?.focus({ preventScroll: true });
  };
  const save = () => end(() => onSubmit(text));
  const cancel = () => end(onCancel);

  const press = (event: KeyboardEvent) => {
    // These keys belong to the input method. Some browsers report the last one only by key code 229.
    if (event.nativeEvent.isComposing || event.keyCode === 229) return;
    const isSave = event.key === 'Enter' && (sendOnEnter ? !event.shiftKey : event.ctrlKey || event.metaKey);
    if (!isSave && event.key !== 'Escape') return;
    event.preventDefault();
    if (isSave) save();
    else cancel();
  };
  return (
    <div ref={whole} className="my-1 grid max-w-176 gap-1.5">
      <div className="flex rounded-lg bg-secondary shadow-[inset_0_0_0_1px_var(--line)] focus-within:shadow-[inset_0_0_0_1px_var(--line-field)]">
        <RichTextArea
          rich={rich}
          rows={1}
          dir="auto"
          aria-label={formatMessage(MESSAGES.edit)}
          className="overflow-y-auto px-3 py-2"
          onKeyDown={press}
        />
      </div>
      <div className="flex flex-wrap items-center gap-2">
        <Button variant="primary" size="small" onClick={save}>
          {formatMessage(COMMON_MESSAGES.save)}
        </Button>
        <Button variant="ghost" size="small" onClick={cancel}>
          {formatMessage(COMMON_MESSAGES.cancel)}
        </Button>
        {!isTouch && sendOnEnter && (
          <span className="text-xs text-muted-foreground">{formatMessage(MESSAGES.hint)}</span>
        )}
      </div>
    </div>
  );
}
