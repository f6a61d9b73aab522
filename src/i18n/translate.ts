import { createEnglishIntl, type AppIntl, type TextValues } from './app-intl.ts';
import { baseLanguage } from './languages.ts';
import type { MessageDescriptor } from './message-descriptor.ts';

let appIntl: AppIntl | undefined;

/**
 * Formats a text outside of components. Inside components use `useAppIntl`: the compiler caches the result of
 * `translate` as long as its arguments are the same, even when the language changes.
 */
export const translate = (message: MessageDescriptor, values?: TextValues): string =>
  getAppIntl().formatMessage(message, values);

/** Joins names and the like into one text, outside of components. */
export const formatList = (items: readonly string[]): string => getAppIntl().formatList(items);

/** Called by the locale provider, which keeps this module in sync with the interface. */
export function setAppIntl(intl: AppIntl): void {
  appIntl = intl;
}

/** The locale of the interface, with its region: "pt-BR". */
export const currentLocale = (): string => getAppIntl().locale;
export const currentLanguage = (): string => baseLanguage(currentLocale());

function getAppIntl(): AppIntl {
  appIntl ??= createEnglishIntl();
  return appIntl;
}
