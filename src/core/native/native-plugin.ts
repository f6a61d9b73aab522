// The phone shell's plugins. The shell puts an object into the page before the program starts; through it each plugin
// is called by name, so the web build carries no code of the shell.
import type { Release } from '../contracts/release.ts';

/** What this layer needs of the shell's object; tests put a scripted one into its place. */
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

/** The methods of a plugin: each takes one object and answers with a promise, which an absent plugin rejects. */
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
      // A promise that resolves with the plugin asks it for `then`; as a method call that would never end.
      if (typeof method !== 'string' || method === 'then') return undefined;
      return (options?: object) => callPlugin(name, method, options);
    },
  });
}

/** Calls back at each event of the plugin. An absent plugin has none. */
export function onNativeEvent<Data>(plugin: string, eventName: string, listener: (data: Data) => void): Release {
  const shell = getPhoneShell();
  if (!shell || !isNativePluginAvailable(plugin)) return () => {};
  let released = false;
  const callback = (data: unknown) => {
    if (!released) listener(data as Data);
  };
  const registration = (async () => shell.nativeCallback(plugin, 'addListener', { eventName }, callback))();
  registration.catch(() => {}); // A plugin that refuses to be listened to has no events either.
  return () => {
    if (released) return;
    released = true;
    registration
      .then((callbackId) => shell.nativePromise(plugin, 'removeListener', { eventName, callbackId }))
      .catch(() => {}); // The callback is silent already.
  };
}

async function callPlugin(name: string, method: string, options?: object): Promise<unknown> {
  const shell = getPhoneShell();
  if (!shell || !isNativePluginAvailable(name)) throw new Error(`The plugin ${name} is not available here.`);
  return shell.nativePromise(name, method, options);
}
