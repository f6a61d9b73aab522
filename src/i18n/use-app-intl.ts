import { useContext } from 'react';
import { IntlContext } from 'react-intl';
import { createEnglishIntl, type AppIntl } from './app-intl.ts';

let englishIntl: AppIntl | undefined;

/** The formatter of the nearest locale provider; English outside any, so a component can stand alone. */
export function useAppIntl(): AppIntl {
  const intl = useContext(IntlContext) as AppIntl | null;
  return intl ?? getEnglishIntl();
}

function getEnglishIntl(): AppIntl {
  englishIntl ??= createEnglishIntl(() => {});
  return englishIntl;
}
