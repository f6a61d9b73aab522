import { createContext, useContext } from 'react';
import { createEnglishIntl, type AppIntl } from './app-intl.ts';

/** Provided by `LocaleProvider`. */
export const IntlContext = createContext<AppIntl | undefined>(undefined);

let englishIntl: AppIntl | undefined;

/**
 * The formatter of the nearest locale provider. English outside of a provider, so that components also work without
 * one.
 */
export function useAppIntl(): AppIntl {
  return useContext(IntlContext) ?? getEnglishIntl();
}

function getEnglishIntl(): AppIntl {
  englishIntl ??= createEnglishIntl();
  return englishIntl;
}
