// Localised texts for date and time pickers.
import type { DayPickerLocale } from 'react-day-picker';
import { de } from 'react-day-picker/locale/de';
import { enUS } from 'react-day-picker/locale/en-US';
import { es } from 'react-day-picker/locale/es';
import { fr } from 'react-day-picker/locale/fr';
import { it } from 'react-day-picker/locale/it';
import { ja } from 'react-day-picker/locale/ja';
import { nl } from 'react-day-picker/locale/nl';
import { ptBR } from 'react-day-picker/locale/pt-BR';
import { ru } from 'react-day-picker/locale/ru';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import type { AppIntl } from '#src/i18n/app-intl.ts';
import type { PickerMode } from './picker-values.ts';

const MESSAGES = messageDescriptorMap({
  pickDate: { id: 'dateTimePicker.pickDate', defaultMessage: 'Pick a date' },
  dateAtTime: { id: 'dateTimePicker.dateAtTime', defaultMessage: '{date} at {time}' },
});

const LOCALES: Readonly<Record<string, DayPickerLocale>> = { de, en: enUS, es, fr, it, ja, nl, pt: ptBR, ru };

/** Falls back to English for languages that the pickers don't support. */
export const pickerLocaleFor = (language: string): DayPickerLocale =>
  LOCALES[language] ?? LOCALES[language.split('-')[0] ?? ''] ?? enUS;

export function formatPickerValue(
  { formatMessage, locale }: Pick<AppIntl, 'formatMessage' | 'locale'>,
  date: Date | undefined,
  mode: PickerMode,
): string {
  if (!date) return formatMessage(MESSAGES.pickDate);
  const day = date.toLocaleDateString(locale, { weekday: 'short', month: 'short', day: 'numeric', year: 'numeric' });
  if (mode === 'date') return day;
  const time = date.toLocaleTimeString(locale, { hour: 'numeric', minute: '2-digit' });
  return formatMessage(MESSAGES.dateAtTime, { date: day, time });
}
