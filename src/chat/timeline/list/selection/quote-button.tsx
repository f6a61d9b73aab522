import { Quote } from 'lucide-react';
import { createPortal } from 'react-dom';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { QUOTE_BUTTON } from '../../dom-attributes.ts';
import { quoteButtonPosition } from './quote-button-position.ts';
import type { QuoteSelection } from './quote-selection.ts';
import { endQuoteSelection, keepQuoteSelection, releaseQuoteSelection } from './watch-quote-selection.ts';

const QUOTE = { id: 'replyQuote.quote', defaultMessage: 'Quote' };

export interface QuoteButtonProps {
  readonly selection: QuoteSelection;
  readonly touch: boolean;
  readonly onQuote: () => void;
}

/** The floating button beside selected text that quotes it. */
export function QuoteButton({ selection, touch, onQuote }: QuoteButtonProps) {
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
          event.stopPropagation(); // React events in a portal bubble to the message that rendered it
          onQuote();
          endQuoteSelection();
        }}
      >
        {formatMessage(QUOTE)}
      </Button>
    </div>,
    document.body,
  );
}
