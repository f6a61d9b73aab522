import { offeredLanguages } from '#src/i18n/catalogs.ts';
import { setStoredLocale, useStoredLocale } from '#src/i18n/locale-choice.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SelectRow } from '#src/shell/ui/settings/select-row.tsx';

const MESSAGES = messageDescriptorMap({
  label: { id: 'settings.language.label', defaultMessage: 'Language' },
  description: { id: 'settings.language.description', defaultMessage: 'The language of the app on this device.' },
  system: { id: 'settings.language.system', defaultMessage: 'System default' },
});

const SYSTEM = 'system';

export function LanguageSettings() {
  const { formatMessage } = useAppIntl();
  const stored = useStoredLocale();
  const languages = offeredLanguages().map(({ code, nativeName }) => ({ value: code, label: nativeName, lang: code }));
  return (
    <SelectRow
      stack
      label={formatMessage(MESSAGES.label)}
      description={formatMessage(MESSAGES.description)}
      value={languages.some(({ value }) => value === stored) ? stored! : SYSTEM}
      options={[{ value: SYSTEM, label: formatMessage(MESSAGES.system) }, ...languages]}
      onValueChange={(code) => setStoredLocale(code === SYSTEM ? null : code)}
    />
  );
}
