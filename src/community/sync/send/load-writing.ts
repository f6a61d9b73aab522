import { translate } from '#src/i18n/translate.ts';

export type Writing = typeof import('./writing.ts');

const NOT_LOADED = {
  id: 'useChannel.notLoaded',
  defaultMessage: "Part of the program couldn't be loaded. Check your connection and try again.",
};

let writing: Writing | undefined;

/** Nothing as long as nobody has written from here. */
export const loadedWriting = (): Writing | undefined => writing;

/** For whoever is about to write. Fails with a text for the person. */
export async function loadWriting(): Promise<Writing> {
  try {
    return (writing ??= await import('./writing.ts'));
  } catch {
    throw new Error(translate(NOT_LOADED));
  }
}
