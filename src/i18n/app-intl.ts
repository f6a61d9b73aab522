import type { ReactNode } from 'react';
import { createIntl, type IntlShape, type PrimitiveType } from 'react-intl';
import type { MessageCatalog } from './catalogs.ts';
import { localeWithRegion } from './languages.ts';
import type { MessageDescriptor } from './message-descriptor.ts';

/** What fills the placeholders of a text; a function renders the inside of a tag such as `<b>`. */
export type TextValues = Readonly<Record<string, PrimitiveType | ((parts: string[]) => string)>>;
export type RichValues = Readonly<Record<string, ReactNode | PrimitiveType | ((parts: ReactNode[]) => ReactNode)>>;

interface FormatMessage {
  (this: void, message: MessageDescriptor, values?: TextValues): string;
  (this: void, message: MessageDescriptor, values: RichValues): ReactNode;
}

/** Formats messages, numbers and dates in the language of the interface. */
export interface AppIntl extends Omit<IntlShape, 'formatMessage' | '$t'> {
  formatMessage: FormatMessage;
}

/** With a catalog, messages that it lacks are worded and pluralised in English. */
export function createAppIntl(language: string, messages?: MessageCatalog): AppIntl {
  const locale = localeWithRegion(language);
  return createIntl({ locale, defaultLocale: messages ? 'en' : locale, messages, onError: reportIntlError }) as AppIntl;
}

/** The formatter before a language is known, and of components outside a provider. */
export const createEnglishIntl = (onError: (error: Error) => void = reportIntlError): AppIntl =>
  createIntl({ locale: 'en', defaultLocale: 'en', onError }) as AppIntl;

function reportIntlError(error: Error & { code?: string }): void {
  if (error.code !== 'MISSING_TRANSLATION') console.error(error);
}
