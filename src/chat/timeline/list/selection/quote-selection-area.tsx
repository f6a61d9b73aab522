import { Quote } from 'lucide-react';
import { useId, useSyncExternalStore, type ReactNode, type Ref } from 'react';
import { createPortal } from 'react-dom';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import type { ReplyTarget } from '#src/chat/timeline/fold/types.ts';
import { QUOTE_BUTTON, QUOTE_ENABLED, QUOTE_EVENT, QUOTE_KEY, QUOTE_SOURCE } from '../../dom-attributes.ts';
import { quoteButtonPosition } from './quote-button-position.ts';
import {
  currentQuoteSelection,
  endQuoteSelection,
  keepQuoteSelection,
  releaseQuoteSelection,
  subscribeQuoteSelection,
  type QuoteSelection,
} from './quote-selection.ts';

const QUOTE = { id: 'replyQuote.quote', defaultMessage: 'Quote' };

export interface QuoteSelectionAreaProps<Target extends ReplyTarget> {
  /** The message whose body this is. */
  readonly event: Target;
  /** Absent where nobody may answer. */
  readonly onReply?: ((target: Target) => void) | undefined;
  readonly selectable?: boolean;
  readonly touch?: boolean;
  readonly onQuoted?: (() => void) | undefined;
  readonly bodyRef?: Ref<HTMLDivElement>;
  readonly children: ReactNode;
}

/** The body of a message. Selecting a part of it offers to answer that part. */
export function QuoteSelectionArea<Target extends ReplyTarget>({
  event,
  onReply,
  selectable = true,
  touch = false,
  onQuoted,
  bodyRef,
  children,
}: QuoteSelectionAreaProps<Target>) {
  const key = useId();
  const isEnabled = !!onReply && selectable;
  const selection = useSyncExternalStore(isEnabled ? subscribeQuoteSelection : subscribeToNothing, () => {
    const current = isEnabled ? currentQuoteSelection() : undefined;
    return current?.key === key ? current : undefined;
  });
  const quote = ({ quote: replyQuote }: QuoteSelection) => {
    onReply?.({ ...event, replyQuote });
    endQuoteSelection();
    onQuoted?.();
  };
  return (
    <div
      ref={bodyRef}
      {...{
        [QUOTE_SOURCE]: '',
        [QUOTE_KEY]: key,
        [QUOTE_EVENT]: event.id,
        [QUOTE_ENABLED]: isEnabled ? '' : undefined,
      }}
      className={cn(isEnabled && 'select-text [-webkit-touch-callout:default]')}
    >
      {children}
      {selection && <QuoteButton selection={selection} touch={touch} onQuote={() => quote(selection)} />}
    </div>
  );
}

interface QuoteButtonProps {
  readonly selection: QuoteSelection;
  readonly touch: boolean;
  readonly onQuote: () => void;
}

function QuoteButton({ selection, touch, onQuote }: QuoteButtonProps) {
  const { formatMessage } = useAppIntl();
  const { x, y } = quoteButtonPosition(selection.rect, touch, { width: innerWidth, height: innerHeight });
  return createPortal(
    <div className="lift fixed z-200 -translate-x-1/2" style={{ left: x, top: y }}>
      <Button
        size="small"
        icon={<Quote aria-hidden className="size-4" />}
        className="frame bg-popover touch:h-11"
        {...{ [QUOTE_BUTTON]: '' }}
        onPointerDown={(event) => {
          keepQuoteSelection();
          if (event.pointerType === 'mouse') event.preventDefault();
        }}
        onPointerCancel={releaseQuoteSelection}
        onClick={(event) => {
          event.stopPropagation(); // a portal's clicks reach the message that it belongs to
          onQuote();
        }}
      >
        {formatMessage(QUOTE)}
      </Button>
    </div>,
    document.body,
  );
}

const subscribeToNothing = () => () => {};
