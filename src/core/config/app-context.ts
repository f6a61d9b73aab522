import { createContext, useContext } from 'react';
import type { Release } from '../contracts/release.ts';
import type { AppConfig } from './app-config.ts';

/** The active account's settings, and how to change them. */
export interface AppContextValue {
  /** The current settings. Components use `useSetting` instead, which re-renders them on changes. */
  readonly getConfig: () => AppConfig;
  readonly updateConfig: (next: AppConfig | ((current: AppConfig) => AppConfig)) => void;
  readonly subscribe: (listener: () => void) => Release;
}

export const AppContext = createContext<AppContextValue | undefined>(undefined);

/** Doesn't re-render the component when settings change. */
export function useAppContext(): AppContextValue {
  const value = useContext(AppContext);
  if (!value) throw new Error('useAppContext must be used within an AppProvider');
  return value;
}
