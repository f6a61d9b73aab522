// The built program has its English texts in parsed form. The formatter finds this module in the place of its parser,
// which only the texts of other languages need: it is loaded with their catalog.
import type { parse as ParseMessage } from '@formatjs/icu-messageformat-parser';

export * from '@formatjs/icu-messageformat-parser/no-parser.js';

let loaded: typeof ParseMessage | undefined;

export async function loadMessageParser(): Promise<void> {
  loaded = (await import('@formatjs/icu-messageformat-parser')).parse;
}

export const parse: typeof ParseMessage = (text, options) => {
  if (!loaded) throw new Error(`A text that was not compiled: ${text}`);
  return loaded(text, options);
};
