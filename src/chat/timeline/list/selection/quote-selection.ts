// What part of a message is selected and can be quoted: one value for the page, however many messages listen.
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/store/listeners.ts';
import { onFirstSign } from '#src/shell/gestures/first-sign.ts';
import type { ReplyQuote } from '#src/chat/timeline/fold/types.ts';
import type { SelectionRect } from './quote-button-position.ts';

export interface QuoteSelection {
  /** Of the message body that holds it. */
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
  if (listenerCount++ === 0) stopWatching = watchWhenNeeded();
  const remove = listeners.subscribe(listener);
  return () => {
    remove();
    if (--listenerCount > 0) return;
    stopWatching?.();
    setQuoteSelection(undefined);
  };
}

/** Whoever only reads selects nothing. */
function watchWhenNeeded(): Release {
  let isOver = false;
  let release: Release;
  const wait = () => {
    release = onFirstSign((sign) => {
      import('./watch-quote-selection.ts').then(
        ({ watchQuoteSelection }) => {
          if (!isOver) release = watchQuoteSelection(sign);
        },
        () => isOver || wait(),
      );
    });
  };
  wait();
  return () => {
    isOver = true;
    release();
  };
}
