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

/** Gives the interface its language. A new one replaces the old one only when its texts are there. */
export function LocaleProvider({ children }: { readonly children: ReactNode }) {
  const chosen = useEffectiveLocale();
  const wanted = hasCatalog(chosen) ? chosen : 'en';
  const [shown, setShown] = useState(() => languageAtStart(wanted));
  const { language } = shown;

  // Before anything is measured: the whole page is styled anew for it, in the same language too.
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
  // While drawing, not in an effect: children that call `translate` draw right after this line.
  setAppIntl(intl);
  return <IntlContext value={intl}>{children}</IntlContext>;
}

/** What has not come with the program comes later; until then the interface speaks English. */
function languageAtStart(language: string): ShownLanguage {
  const messages = getLoadedCatalog(language);
  return messages ? { language, messages } : { language: 'en' };
}

/** Not every network that is back says so. */
const NEXT_TRY_MS = 10_000;

/** Tries until it has them, or until nobody wants them any more. */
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
