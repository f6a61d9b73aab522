import type { ReactNode } from 'react';
import type { MessageCatalog } from './catalogs.ts';
import { formatMessage, type MessageValues } from './format-message.ts';
import { localeWithRegion } from './languages.ts';
import type { MessageDescriptor } from './message-descriptor.ts';

type PlainValue = string | number | bigint | boolean | null | undefined;

/** The values for a text's placeholders. A function renders the content of a tag such as `<b>`. */
export type TextValues = Readonly<Record<string, PlainValue | ((parts: string[]) => string)>>;
export type RichValues = MessageValues;

interface FormatMessage {
  (this: void, message: MessageDescriptor, values?: TextValues): string;
  (this: void, message: MessageDescriptor, values: RichValues): ReactNode;
}

/** Formats messages, numbers and lists in the language of the interface. */
export interface AppIntl {
  readonly locale: string;
  readonly formatMessage: FormatMessage;
  readonly formatNumber: (this: void, value: number, options?: Intl.NumberFormatOptions) => string;
  /** "A, B, C", as usual in the language. */
  readonly formatList: (this: void, items: readonly string[]) => string;
}

/** If a catalog lacks a message, its English text and plural rules are used. */
export function createAppIntl(language: string, messages?: MessageCatalog): AppIntl {
  const locale = localeWithRegion(language);
  return createIntl(locale, messages ? 'en' : locale, messages);
}

/** The formatter until a language is known, and for components outside of a provider. */
export const createEnglishIntl = (): AppIntl => createIntl('en', 'en');

function createIntl(locale: string, sourceLocale: string, messages: MessageCatalog = {}): AppIntl {
  const format = ({ id, defaultMessage }: MessageDescriptor, values: MessageValues = {}) => {
    const translated = Object.hasOwn(messages, id) && messages[id];
    try {
      if (translated) return formatMessage(translated, locale, values);
    } catch (error) {
      console.error(`The translation of ${id} can't be used:`, error);
    }
    try {
      return formatMessage(defaultMessage, sourceLocale, values);
    } catch (error) {
      console.error(`The text of ${id} can't be used:`, error);
      return id;
    }
  };
  return {
    locale,
    formatMessage: format as FormatMessage,
    formatNumber: (value, options) => new Intl.NumberFormat(locale, options).format(value),
    formatList: (items) => new Intl.ListFormat(locale, { type: 'conjunction', style: 'narrow' }).format(items),
  };
}
