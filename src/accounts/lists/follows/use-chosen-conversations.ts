/*
 * Reads and changes two lists of strings kept in the app's settings. Both exported hooks are thin
 * wrappers around useConfigList, which reads the entries through useSetting and writes them
 * through updateConfig.
 */
import type { AppConfig } from '#src/core/config/app-config.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useSetting } from '#src/core/config/use-setting.ts';

/** The private conversations pinned to the top. */
export function usePinnedDms() {
  const { entries, has, add, remove } = useConfigList('pinnedDms');
  return {
    pinned: entries,
    isPinned: has,
    pin: add,
    unpin: remove,
    togglePin: (key: string): void => (has(key) ? remove(key) : add(key)),
  };
}

/** The users whose message requests were accepted. */
export function useAcceptedDms() {
  const { entries, has, add } = useConfigList('acceptedDms');
  return { accepted: entries, isAccepted: has, accept: add };
}

function useConfigList(name: 'pinnedDms' | 'acceptedDms') {
  const { updateConfig } = useAppContext();
  const entries = useSetting(name);
  // Builds the new list from the config handed to the updater, not from the entries of the last
  // render, and copies the other settings unchanged.
  const change = (next: (current: readonly string[]) => readonly string[]) =>
    updateConfig((current: AppConfig) => ({ ...current, [name]: next(current[name]) }));
  return {
    entries,
    has: (entry: string): boolean => entries.includes(entry),
    // Returns the same array for an entry already present, so adding twice leaves one.
    add: (entry: string): void => change((current) => (current.includes(entry) ? current : [...current, entry])),
    remove: (entry: string): void => change((current) => current.filter((other) => other !== entry)),
  };
}
