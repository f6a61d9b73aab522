import type { ComponentProps } from 'react';
import { fieldHandlers, type FieldHandlers } from './field-handlers.ts';
import { FormatToolbar } from './format-toolbar.tsx';
import { PaintedText } from './painted-text.tsx';
import './rich-text.css';
import type { RichText } from './use-rich-text.ts';

export interface RichTextAreaProps extends Omit<
  ComponentProps<'textarea'>,
  'value' | 'defaultValue' | 'ref' | Exclude<keyof FieldHandlers, 'onKeyDown'>
> {
  readonly rich: RichText;
}

/**
 * A text area that shows formatting, mentions and custom emoji while typing. It fills its container. The text area
 * itself is a plain one, so that input methods, spell checking and undo work; only its letters are painted over.
 */
export function RichTextArea({ rich, onKeyDown, ...props }: RichTextAreaProps) {
  const handlers = fieldHandlers(rich);
  return (
    <div className="rt-field">
      <textarea
        autoComplete="off"
        {...props}
        {...handlers}
        ref={rich.textareaRef}
        onKeyDown={(event) => {
          if (!handlers.onKeyDown(event)) onKeyDown?.(event);
        }}
      />
      <PaintedText rich={rich} />
      <FormatToolbar rich={rich} />
    </div>
  );
}
