// The reply line and the message that it leads to are different components. The quote is kept here during the jump
// between them.
import { steadyMs } from '#src/core/clock.ts';
import { lazyModule } from '#src/core/waves.ts';
import type { ReplyQuote } from '#src/chat/timeline/fold/types.ts';

const loadHighlighter = lazyModule('page', () => import('./highlight-quote.ts'));

const REMEMBER_MS = 15_000;

let remembered: { readonly quote: ReplyQuote; readonly untilMs: number } | undefined;

/** Call this just before jumping to the quoted message. Without a quote it clears an earlier one. */
export function rememberCopiedQuote(quote: ReplyQuote | undefined): void {
  remembered = quote && { quote, untilMs: steadyMs() + REMEMBER_MS };
}

/** Highlights the remembered quote in the element to which a jump has led, once. */
export async function applyRememberedQuoteHighlight(element: Element): Promise<void> {
  const taken = remembered;
  remembered = undefined;
  if (!taken || steadyMs() >= taken.untilMs) return;
  const { highlightQuote } = await loadHighlighter();
  highlightQuote(element, taken.quote);
}
