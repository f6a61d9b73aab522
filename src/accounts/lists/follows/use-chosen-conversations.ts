import type { AppConfig } from '#src/core/config/app-config.ts';
import { useAppContext } from '#src/core/config/app-context.ts';

/** The private conversations that stay at the top. */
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

/** The people whose message requests were accepted. */
export function useAcceptedDms() {
  const { entries, has, add } = useConfigList('acceptedDms');
  return { accepted: entries, isAccepted: has, accept: add };
}

function useConfigList(name: 'pinnedDms' | 'acceptedDms') {
  const { config, updateConfig } = useAppContext();
  const change = (next: (entries: readonly string[]) => readonly string[]) =>
    updateConfig((current: AppConfig) => ({ ...current, [name]: next(current[name]) }));
  return {
    entries: config[name],
    has: (entry: string): boolean => config[name].includes(entry),
    add: (entry: string): void => change((entries) => (entries.includes(entry) ? entries : [...entries, entry])),
    remove: (entry: string): void => change((entries) => entries.filter((other) => other !== entry)),
  };
}
