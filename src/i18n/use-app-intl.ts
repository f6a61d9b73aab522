import { createContext, useContext } from 'react';
import { createEnglishIntl, type AppIntl } from './app-intl.ts';

/** The locale provider fills it. */
export const IntlContext = createContext<AppIntl | undefined>(undefined);

let englishIntl: AppIntl | undefined;

/** The formatter of the nearest locale provider; English outside any, so a component can stand alone. */
export function useAppIntl(): AppIntl {
  return useContext(IntlContext) ?? getEnglishIntl();
}

function getEnglishIntl(): AppIntl {
  englishIntl ??= createEnglishIntl();
  return englishIntl;
}
