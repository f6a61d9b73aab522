import { createContext, useContext } from 'react';
import type { AppConfig } from './app-config.ts';

export interface AppContextValue {
  readonly config: AppConfig;
  readonly updateConfig: (next: AppConfig | ((current: AppConfig) => AppConfig)) => void;
}

export const AppContext = createContext<AppContextValue | undefined>(undefined);

/** The settings of the active account, and the way to change them. */
export function useAppContext(): AppContextValue {
  const value = useContext(AppContext);
  if (!value) throw new Error('useAppContext must be used within an AppProvider');
  return value;
}
