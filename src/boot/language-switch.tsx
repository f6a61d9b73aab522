import { offeredLanguages } from '#src/i18n/catalogs.ts';
import { setStoredLocale, useEffectiveLocale } from '#src/i18n/locale-choice.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';

const LABEL = { id: 'languageSwitch.label', defaultMessage: 'Language' };

/** The languages offered when signed out; the settings offer all. */
const CODES = ['ru', 'en'];

export function LanguageSwitch() {
  const { formatMessage } = useAppIntl();
  const current = useEffectiveLocale();
  const codes = CODES.filter((code) => offeredLanguages().some((language) => language.code === code));
  if (codes.length < 2) return null;
  return (
    <div role="group" aria-label={formatMessage(LABEL)} className="flex">
      {codes.map((code) => (
        <button
          key={code}
          type="button"
          lang={code}
          aria-pressed={code === current}
          className="cut h-8 w-9 font-mono text-xs font-semibold text-muted-foreground uppercase aria-pressed:bg-wash-2 aria-pressed:text-foreground touch:h-11 touch:w-11"
          onClick={() => setStoredLocale(code)}
        >
          {code}
        </button>
      ))}
    </div>
  );
}
