// A reply line and the message that it leads to are drawn by different components. What was quoted waits here for the
// jump between them.
import { steadyMs } from '#src/core/clock.ts';
import { lazyModule } from '#src/core/waves.ts';
import type { ReplyQuote } from '#src/chat/timeline/fold/types.ts';

const loadHighlighter = lazyModule('page', () => import('./highlight-quote.ts'));

const REMEMBER_MS = 15_000;

let remembered: { readonly quote: ReplyQuote; readonly untilMs: number } | undefined;

/** Called just before a jump to the quoted message; without a quote it forgets an earlier one. */
export function rememberCopiedQuote(quote: ReplyQuote | undefined): void {
  remembered = quote && { quote, untilMs: steadyMs() + REMEMBER_MS };
}

/** Marks the remembered quote in the element that a jump has led to, once. */
export async function applyRememberedQuoteHighlight(element: Element): Promise<void> {
  const taken = remembered;
  remembered = undefined;
  if (!taken || steadyMs() >= taken.untilMs) return;
  const { highlightQuote } = await loadHighlighter();
  highlightQuote(element, taken.quote);
}
