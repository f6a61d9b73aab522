import { useEffect, useMemo, useState, type ReactNode } from 'react';
import { createAppIntl } from './app-intl.ts';
import { getLoadedCatalog, hasCatalog, loadCatalog, type MessageCatalog } from './catalogs.ts';
import { useEffectiveLocale } from './locale-choice.ts';
import { setAppIntl } from './translate.ts';
import { IntlContext } from './use-app-intl.ts';

interface ShownLanguage {
  /** The language asked for. Where it can't be had, `locale` is English instead. */
  readonly requested: string;
  readonly locale: string;
  readonly messages?: MessageCatalog;
}

/** Gives the interface its language. A new one replaces the old one only when its texts are there. */
export function LocaleProvider({ children }: { readonly children: ReactNode }) {
  const language = useEffectiveLocale();
  const [shown, setShown] = useState(() => shownAtOnce(language));
  const current = shown?.requested === language;
  const ready = current ? undefined : shownAtOnce(language);
  if (ready) setShown(ready);

  useEffect(() => {
    if (current) return;
    let wanted = true;
    const show = (next: ShownLanguage) => {
      if (wanted) setShown(next);
    };
    loadCatalog(language).then(
      (messages) => show({ requested: language, locale: language, messages }),
      () => show(inEnglish(language)),
    );
    return () => {
      wanted = false;
    };
  }, [current, language]);

  const locale = shown?.locale;
  useEffect(() => {
    if (locale) document.documentElement.lang = locale;
  }, [locale]);

  const intl = useMemo(() => shown && createAppIntl(shown.locale, shown.messages), [shown]);
  if (!intl) return null;
  // While drawing, not in an effect: children that call `translate` draw right after this line.
  setAppIntl(intl);
  return <IntlContext value={intl}>{children}</IntlContext>;
}

const inEnglish = (requested: string): ShownLanguage => ({ requested, locale: 'en' });

function shownAtOnce(language: string): ShownLanguage | undefined {
  if (!hasCatalog(language)) return inEnglish(language);
  const messages = getLoadedCatalog(language);
  return messages && { requested: language, locale: language, messages };
}
