// For tests: account settings in memory.
import { Listeners } from '../listeners.ts';
import { type AppConfig, DEFAULT_APP_CONFIG } from './app-config.ts';
import type { AppContextValue } from './app-context.ts';

/** The defaults, with `settings` applied. */
export function settingsOf(settings: Partial<AppConfig> = {}): AppContextValue {
  const listeners = new Listeners();
  let config: AppConfig = { ...DEFAULT_APP_CONFIG, ...settings };
  return {
    getConfig: () => config,
    updateConfig: (next) => {
      config = next instanceof Function ? next(config) : next;
      listeners.notify();
    },
    subscribe: (listener) => listeners.subscribe(listener),
  };
}
