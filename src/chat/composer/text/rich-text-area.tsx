import { useLayoutEffect, type ClipboardEvent, type ComponentProps, type KeyboardEvent } from 'react';
import { cn } from '#src/shell/ui/cn.ts';
import { FormatToolbar } from './format-toolbar.tsx';
import { PaintLayer } from './paint/paint-layer.tsx';
import { usePaintedText } from './paint/use-painted-text.ts';
import './rich-text.css';
import type { RichText } from './use-rich-text.ts';

export interface RichTextAreaProps extends Omit<ComponentProps<'textarea'>, 'value' | 'defaultValue' | 'onChange'> {
  readonly rich: RichText;
  /** The bar over a selection. */
  readonly formatToolbar?: boolean;
}

/**
 * A text area that shows formatting, mentions and custom emoji as they are typed. It fills the box it stands in. The text
 * area is a plain one, so that input methods, spelling and undo work; only its letters are painted over it.
 */
export function RichTextArea({
  rich,
  ref,
  className,
  formatToolbar = true,
  onKeyDown,
  onCopy,
  onCut,
  onCompositionStart,
  onCompositionEnd,
  ...props
}: RichTextAreaProps) {
  const { textareaRef, model, show, handle } = rich;
  // React would set the value before anybody could ask where the caret was.
  useLayoutEffect(() => show(model), [show, model]);
  const { overlayRef, mirrorRef, linesRef, layerRef, pieces } = usePaintedText(rich);

  const attach = (field: HTMLTextAreaElement | null) => {
    textareaRef.current = field;
    if (typeof ref === 'function') return ref(field);
    if (ref) ref.current = field;
    return undefined;
  };
  const copy = (event: ClipboardEvent<HTMLTextAreaElement>) => {
    if (handle.copySelection(event.clipboardData)) event.preventDefault();
    onCopy?.(event);
  };
  const cut = (event: ClipboardEvent<HTMLTextAreaElement>) => {
    if (handle.copySelection(event.clipboardData)) {
      event.preventDefault();
      handle.insertAtSelection('');
    }
    onCut?.(event);
  };
  const press = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    if (!rich.handleKeyDown(event)) onKeyDown?.(event);
  };
  return (
    <div className="rt-field">
      <textarea
        {...props}
        ref={attach}
        className={cn(className, pieces && 'rt-input')}
        onChange={rich.onChange}
        onKeyDown={press}
        onCopy={copy}
        onCut={cut}
        onCompositionStart={(event) => {
          rich.onCompositionStart();
          onCompositionStart?.(event);
        }}
        onCompositionEnd={(event) => {
          rich.onCompositionEnd();
          onCompositionEnd?.(event);
        }}
      />
      <div ref={overlayRef} aria-hidden className="rt-overlay">
        <div ref={mirrorRef} className="rt-inner">
          <div ref={linesRef} className="rt-lines" />
          <PaintLayer layerRef={layerRef} pieces={pieces ?? []} />
        </div>
      </div>
      {formatToolbar && <FormatToolbar rich={rich} />}
    </div>
  );
}
