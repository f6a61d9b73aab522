// The phone shell's plugins. The shell adds an object to the page before the app starts, and plugins are called by name
// through it, so the web build contains no code of the shell.
import type { Release } from '../contracts/release.ts';

/** The part of the shell's object that is used here. Tests replace it by a scripted one. */
export interface PhoneShell {
  isNativePlatform(): boolean;
  getPlatform(): string;
  readonly PluginHeaders?: readonly { readonly name: string }[];
  nativePromise(plugin: string, method: string, options?: object): Promise<unknown>;
  nativeCallback(
    plugin: string,
    method: string,
    options: object,
    callback: (data: unknown) => void,
  ): string | Promise<string>;
}

/** The methods of a plugin. Each takes one object and returns a promise, which rejects if the plugin is missing. */
type PluginMethods<Methods> = {
  readonly [Name in keyof Methods]: Methods[Name] extends (options: never) => Promise<unknown> ? Methods[Name] : never;
};

const getPhoneShell = (): PhoneShell | undefined => (globalThis as { Capacitor?: PhoneShell }).Capacitor;

export const isNativePluginAvailable = (name: string): boolean =>
  getPhoneShell()?.PluginHeaders?.some((header) => header.name === name) ?? false;

/** Typed access to a plugin: `nativePlugin<{ write(options: { string: string }): Promise<void> }>('Clipboard')`. */
export function nativePlugin<Methods>(name: string): PluginMethods<Methods> {
  return new Proxy({} as PluginMethods<Methods>, {
    get: (_, method) => {
      // When a promise resolves with the plugin, JavaScript reads its `then`. As a plugin method, that would never
      // resolve.
      if (typeof method !== 'string' || method === 'then') return undefined;
      return (options?: object) => callPlugin(name, method, options);
    },
  });
}

/** Notifies of each event of the plugin. If the plugin is missing, there are none. */
export function onNativeEvent<Data>(plugin: string, eventName: string, listener: (data: Data) => void): Release {
  const shell = getPhoneShell();
  if (!shell || !isNativePluginAvailable(plugin)) return () => {};
  let released = false;
  const callback = (data: unknown) => {
    if (!released) listener(data as Data);
  };
  const registration = (async () => shell.nativeCallback(plugin, 'addListener', { eventName }, callback))();
  registration.catch(() => {}); // A plugin that rejects listeners sends no events either.
  return () => {
    if (released) return;
    released = true;
    registration
      .then((callbackId) => shell.nativePromise(plugin, 'removeListener', { eventName, callbackId }))
      .catch(() => {}); // The callback ignores further events anyway.
  };
}

async function callPlugin(name: string, method: string, options?: object): Promise<unknown> {
  const shell = getPhoneShell();
  if (!shell || !isNativePluginAvailable(name)) throw new Error(`The plugin ${name} is not available here.`);
  return shell.nativePromise(name, method, options);
}
