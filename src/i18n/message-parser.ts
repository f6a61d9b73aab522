// The built program has its English texts in parsed form. `format-message.ts` finds this module in the place of the
// parser, which only the texts of other languages need: it is loaded with their catalog.
import type { parse as ParseMessage } from '@formatjs/icu-messageformat-parser';

let loaded: typeof ParseMessage | undefined;

export async function loadMessageParser(): Promise<void> {
  loaded = (await import('@formatjs/icu-messageformat-parser')).parse;
}

/** @public The build has it imported where the parser would be. */
export const parse: typeof ParseMessage = (text, options) => {
  if (!loaded) throw new Error(`A text that was not compiled: ${text}`);
  return loaded(text, options);
};
