import { useLayoutEffect, useState, type RefObject } from 'react';
import { mentionedPubkeys } from './model/mentions.ts';
import { buildRichTextModel } from './model/rich-text-model.ts';
import type { Edit, EmojiUrlOf, RichTextModel } from './model/types.ts';
import { createRichTextEditor, type RichTextEditor, type RichTextHandle } from './rich-text-editor.ts';
import { useMentionLabels } from './use-mention-labels.ts';

export interface RichTextOptions {
  /** The canonical text: what is stored and sent. */
  readonly value: string;
  readonly onValueChange: (canonical: string) => void;
  readonly textareaRef: RefObject<HTMLTextAreaElement | null>;
  /** The picture of a custom emoji; without this function there are none. */
  readonly emojiUrl?: EmojiUrlOf | undefined;
  /** Asked after each typed change; may write a part of the shown text anew at once. */
  readonly completeEdit?: ((display: string, caret: number, previous: string) => Edit | null) | undefined;
}

/** For a `RichTextArea`: it shows `display` and calls the handlers. */
export interface RichText extends Omit<RichTextEditor, 'configure'> {
  readonly model: RichTextModel;
  readonly display: string;
  readonly textareaRef: RefObject<HTMLTextAreaElement | null>;
  readonly handle: RichTextHandle;
}

/** Lets people edit a text in which mentions and custom emoji are single things, while its owner holds what is sent. */
export function useRichText({ value, onValueChange, textareaRef, emojiUrl, completeEdit }: RichTextOptions): RichText {
  const labelOf = useMentionLabels(mentionedPubkeys(value));
  const [held, onHold] = useState<RichTextModel>();
  const [editor] = useState(() => createRichTextEditor(textareaRef));
  const built = buildRichTextModel(value, labelOf, emojiUrl);
  const model = held?.canonical === value ? held : built;
  useLayoutEffect(() => {
    editor.configure({ labelOf, emojiUrlOf: emojiUrl, completeEdit, onValueChange, onHold });
    editor.show(model);
  }, [editor, model, labelOf, emojiUrl, completeEdit, onValueChange, onHold]);
  const { handle, show, onChange, onCompositionStart, onCompositionEnd, handleKeyDown } = editor;
  return {
    model,
    display: model.display,
    textareaRef,
    handle,
    show,
    onChange,
    onCompositionStart,
    onCompositionEnd,
    handleKeyDown,
  };
}
