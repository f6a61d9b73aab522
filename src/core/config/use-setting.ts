// Settings in what is drawn. A component names those that it shows and draws again when they change, not with others.
import { useContext, useState, useSyncExternalStore } from 'react';
import { type AppConfig, DEFAULT_APP_CONFIG } from './app-config.ts';
import { AppContext, type AppContextValue } from './app-context.ts';

/** Where there is no account's configuration, the program's own holds. */
const DEFAULTS: Pick<AppContextValue, 'getConfig' | 'subscribe'> = {
  getConfig: () => DEFAULT_APP_CONFIG,
  subscribe: () => () => {},
};

export const useSetting = <Name extends keyof AppConfig>(name: Name): AppConfig[Name] =>
  useFromSettings((config) => config[name]);

/**
 * Several at once, always the same ones. The answer stays the same object until one of them changes. They are a list, since
 * React's compiler leaves a component alone that spreads something over the arguments of a hook.
 */
export function useSettings<Name extends keyof AppConfig>(names: readonly Name[]): Pick<AppConfig, Name> {
  const [pick] = useState(() => steadyPick(names));
  return useFromSettings(pick);
}

/** A part of a setting, or what follows from it; `select` gives the same answer for the same settings. */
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
