import { useLayoutEffect, useState, type RefObject } from 'react';
import { mentionedPubkeys } from './model/mentions.ts';
import { buildRichTextModel } from './model/rich-text-model.ts';
import type { Edit, EmojiUrlOf, RichTextModel } from './model/types.ts';
import { createRichTextEditor, type RichTextEditor, type RichTextHandle } from './rich-text-editor.ts';
import { useMentionLabels } from './use-mention-labels.ts';

export interface RichTextOptions {
  /** The canonical text, which is stored and sent. */
  readonly value: string;
  readonly onValueChange: (canonical: string) => void;
  readonly textareaRef: RefObject<HTMLTextAreaElement | null>;
  /** Returns the image of a custom emoji. Without this function there are no custom emoji. */
  readonly emojiUrl?: EmojiUrlOf | undefined;
  /** Called after each typed change; can return an immediate replacement for a part of the displayed text. */
  readonly completeEdit?: ((display: string, caret: number, previous: string) => Edit | null) | undefined;
}

/** The state and handlers for a `RichTextArea`. */
export interface RichText extends Omit<RichTextEditor, 'configure'> {
  readonly model: RichTextModel;
  readonly display: string;
  readonly textareaRef: RefObject<HTMLTextAreaElement | null>;
  readonly handle: RichTextHandle;
}

/** Edits a text in which mentions and custom emoji are single units, while the owner holds the canonical text. */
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
