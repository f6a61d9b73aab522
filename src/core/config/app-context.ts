import { createContext, useContext } from 'react';
import type { Release } from '../contracts/release.ts';
import type { AppConfig } from './app-config.ts';

/** The settings of the active account, and the way to change them. */
export interface AppContextValue {
  /** As they are now. What is drawn reads them with `useSetting`, which hears of changes. */
  readonly getConfig: () => AppConfig;
  readonly updateConfig: (next: AppConfig | ((current: AppConfig) => AppConfig)) => void;
  readonly subscribe: (listener: () => void) => Release;
}

export const AppContext = createContext<AppContextValue | undefined>(undefined);

/** Calling it draws nothing again, whatever changes. */
export function useAppContext(): AppContextValue {
  const value = useContext(AppContext);
  if (!value) throw new Error('useAppContext must be used within an AppProvider');
  return value;
}
