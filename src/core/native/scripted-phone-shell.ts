// For tests: a phone shell whose plugins are plain functions.
import type { Release } from '../contracts/release.ts';
import type { PhoneShell } from './native-plugin.ts';

type ScriptedPlugin = Readonly<Record<string, (options: never) => unknown>>;

export interface ScriptedPhoneShell {
  /** Sends a plugin's event to the page. */
  emit(plugin: string, eventName: string, data: unknown): void;
  readonly remove: Release;
}

/** Installs the shell until it is removed. As in the real one, methods missing in the script reject. */
export function installPhoneShell(
  platform: 'android' | 'ios',
  plugins: Readonly<Record<string, ScriptedPlugin>>,
): ScriptedPhoneShell {
  const page = globalThis as { Capacitor?: PhoneShell };
  const before = page.Capacitor;
  const listeners = new Map<string, { event: string; callback: (data: unknown) => void }>();
  let nextId = 1;
  page.Capacitor = {
    isNativePlatform: () => true,
    getPlatform: () => platform,
    PluginHeaders: Object.keys(plugins).map((name) => ({ name })),
    async nativePromise(plugin, method, options = {}) {
      if (method === 'removeListener') return listeners.delete((options as { callbackId: string }).callbackId);
      const action = plugins[plugin]?.[method];
      if (!action) throw new Error(`"${plugin}.${method}()" is not implemented on ${platform}`);
      return action(options as never);
    },
    nativeCallback(plugin, _method, options, callback) {
      const id = String(nextId++);
      listeners.set(id, { event: `${plugin}.${(options as { eventName: string }).eventName}`, callback });
      return id;
    },
  };
  return {
    emit(plugin, eventName, data) {
      for (const { event, callback } of listeners.values()) if (event === `${plugin}.${eventName}`) callback(data);
    },
    remove() {
      page.Capacitor = before;
    },
  };
}
