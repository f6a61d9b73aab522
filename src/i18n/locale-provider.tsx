import { useEffect, useInsertionEffect, useMemo, useState, type ReactNode } from 'react';
import { createAppIntl } from './app-intl.ts';
import { getLoadedCatalog, hasCatalog, loadCatalog, type MessageCatalog } from './catalogs.ts';
import { useEffectiveLocale } from './locale-choice.ts';
import { setAppIntl } from './translate.ts';
import { IntlContext } from './use-app-intl.ts';

interface ShownLanguage {
  readonly language: string;
  readonly messages?: MessageCatalog | undefined;
}

/** Provides the language of the interface. A new language is only applied once its texts are loaded. */
export function LocaleProvider({ children }: { readonly children: ReactNode }) {
  const chosen = useEffectiveLocale();
  const wanted = hasCatalog(chosen) ? chosen : 'en';
  const [shown, setShown] = useState(() => languageAtStart(wanted));
  const { language } = shown;

  // In an insertion effect, because changing `lang` restyles the whole page, which must happen before anything is
  // measured. For the same reason it is only set if it differs.
  useInsertionEffect(() => {
    const { documentElement: page } = document;
    if (page.lang !== language) page.lang = language;
  }, [language]);
  useEffect(() => {
    if (wanted === language) return undefined;
    const end = new AbortController();
    void bringCatalog(wanted, end.signal).then((messages) => {
      if (!end.signal.aborted) setShown({ language: wanted, messages });
    });
    return () => end.abort();
  }, [language, wanted]);

  const intl = useMemo(() => createAppIntl(shown.language, shown.messages), [shown]);
  // During the render and not in an effect, because children that call `translate` render right after this.
  setAppIntl(intl);
  return <IntlContext value={intl}>{children}</IntlContext>;
}

/** Texts that aren't part of the first download are loaded later; until then the interface is in English. */
function languageAtStart(language: string): ShownLanguage {
  const messages = getLoadedCatalog(language);
  return messages ? { language, messages } : { language: 'en' };
}

/** Not every restored connection is reported by the browser. */
const NEXT_TRY_MS = 10_000;

/** Retries until the texts are loaded or no longer needed. */
async function bringCatalog(language: string, signal: AbortSignal): Promise<MessageCatalog | undefined> {
  while (!signal.aborted) {
    try {
      return await loadCatalog(language);
    } catch {
      await networkMayBeBack(signal);
    }
  }
  return undefined;
}

const networkMayBeBack = (signal: AbortSignal) =>
  new Promise<void>((resolve) => {
    const waited = new AbortController();
    const goOn = () => {
      clearTimeout(timer);
      waited.abort();
      resolve();
    };
    const timer = setTimeout(goOn, NEXT_TRY_MS);
    window.addEventListener('online', goOn, { signal: waited.signal });
    signal.addEventListener('abort', goOn, { signal: waited.signal });
  });
