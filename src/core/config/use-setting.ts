// Settings for components, which re-render only when a setting that they name changes.
import { useContext, useState, useSyncExternalStore } from 'react';
import { type AppConfig, DEFAULT_APP_CONFIG } from './app-config.ts';
import { AppContext, type AppContextValue } from './app-context.ts';

/** Outside an `AppProvider` the defaults apply. */
const DEFAULTS: Pick<AppContextValue, 'getConfig' | 'subscribe'> = {
  getConfig: () => DEFAULT_APP_CONFIG,
  subscribe: () => () => {},
};

export const useSetting = <Name extends keyof AppConfig>(name: Name): AppConfig[Name] =>
  useFromSettings((config) => config[name]);

/**
 * Several settings. Pass the same names on every render. The result keeps its identity until one of the settings
 * changes. The names are an array because React's compiler skips components that spread values into a hook's arguments.
 */
export function useSettings<Name extends keyof AppConfig>(names: readonly Name[]): Pick<AppConfig, Name> {
  const [pick] = useState(() => steadyPick(names));
  return useFromSettings(pick);
}

/**
 * A part of a setting, or a value derived from settings. `select` must return an identical value for unchanged
 * settings.
 */
export function useFromSettings<Value>(select: (config: AppConfig) => Value): Value {
  const { getConfig, subscribe } = useContext(AppContext) ?? DEFAULTS;
  return useSyncExternalStore(subscribe, () => select(getConfig()));
}

function steadyPick<Name extends keyof AppConfig>(names: readonly Name[]) {
  let picked: Pick<AppConfig, Name> | undefined;
  return (config: AppConfig): Pick<AppConfig, Name> => {
    const last = picked;
    if (last && names.every((name) => Object.is(last[name], config[name]))) return last;
    picked = Object.fromEntries(names.map((name) => [name, config[name]])) as Pick<AppConfig, Name>;
    return picked;
  };
}
