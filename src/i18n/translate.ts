import { createEnglishIntl, type AppIntl, type TextValues } from './app-intl.ts';
import { baseLanguage } from './languages.ts';
import type { MessageDescriptor } from './message-descriptor.ts';

let appIntl: AppIntl | undefined;

/**
 * Formats a text outside components. Inside them use `useAppIntl`: the compiler keeps the result of `translate` for as
 * long as its arguments stay the same, also when the language changes.
 */
export const translate = (message: MessageDescriptor, values?: TextValues): string =>
  getAppIntl().formatMessage(message, values);

/** Names and the like as one text, outside components. */
export const formatList = (items: readonly string[]): string => getAppIntl().formatList(items);

/** For the locale provider, which keeps this module in step with the interface. */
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
