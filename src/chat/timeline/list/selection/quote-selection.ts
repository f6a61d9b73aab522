// The selected part of a message that can be quoted: one value for the whole page, shared by all messages.
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { lazyModule } from '#src/core/waves.ts';
import { startWithPage } from '#src/shell/ui/parts/page-wave.ts';
import type { ReplyQuote } from '#src/chat/timeline/fold/types.ts';
import type { SelectionRect } from './quote-button-position.ts';

const loadWatcher = lazyModule('page', () => import('./watch-quote-selection.ts'));

export interface QuoteSelection {
  /** Identifies the message body that contains the selection. */
  readonly key: string;
  readonly quote: ReplyQuote;
  readonly rect: SelectionRect;
}

let current: QuoteSelection | undefined;
let listenerCount = 0;
let stopWatching: Release | undefined;
const listeners = new Listeners();

export const currentQuoteSelection = (): QuoteSelection | undefined => current;

export function setQuoteSelection(next: QuoteSelection | undefined): void {
  if (!next && !current) return;
  current = next;
  listeners.notify();
}

export function subscribeQuoteSelection(listener: () => void): Release {
  if (listenerCount++ === 0)
    stopWatching = startWithPage(loadWatcher.ahead, ({ watchQuoteSelection }) => watchQuoteSelection());
  const remove = listeners.subscribe(listener);
  return () => {
    remove();
    if (--listenerCount > 0) return;
    stopWatching?.();
    setQuoteSelection(undefined);
  };
}
