'use no memo';

import { useId, useSyncExternalStore, type ReactNode, type Ref } from 'react';
import { cn } from '#src/shell/ui/cn.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import type { ReplyTarget } from '#src/chat/timeline/fold/types.ts';
import { QUOTE_ENABLED, QUOTE_EVENT, QUOTE_KEY, QUOTE_SOURCE } from '../../dom-attributes.ts';
import { currentQuoteSelection, subscribeQuoteSelection, type QuoteSelection } from './quote-selection.ts';

const QuoteButton = lazyPart('page', async () => (await import('./quote-button.tsx')).QuoteButton);

export interface QuoteSelectionAreaProps<Target extends ReplyTarget> {
  /** The message to which the body belongs. */
  readonly event: Target;
  /** Undefined if the user may not reply. */
  readonly onReply?: ((target: Target) => void) | undefined;
  readonly selectable?: boolean;
  readonly touch?: boolean;
  readonly onQuoted?: (() => void) | undefined;
  readonly bodyRef?: Ref<HTMLDivElement>;
  readonly children: ReactNode;
}

/** The body of a message. Selecting part of its text offers to reply with a quote. */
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
      {selection && (
        <SeldomPart>
          <QuoteButton selection={selection} touch={touch} onQuote={() => quote(selection)} />
        </SeldomPart>
      )}
    </div>
  );
}

const subscribeToNothing = () => () => {};
