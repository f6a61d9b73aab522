import { useAppContext } from '#src/core/config/app-context.ts';
import { normalizeRailLayout } from '#src/core/config/rail-layout.ts';
import { useRemoveFromRail } from '#src/core/config/use-remove-from-rail.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { dmReadKey } from '#src/core/names/room-keys.ts';

const PERSON_KEY = /^dm:([0-9a-f]{64})$/;

/** The users whose conversations are pinned to the navigation rail. */
export function useDmRailPins() {
  const { updateConfig } = useAppContext();
  const layout = useSetting('railLayout');
  const remove = useRemoveFromRail();
  const keys = layout.flatMap((item) => (item.type === 'item' ? [item.key] : item.keys));
  const railDms = [...new Set(keys.flatMap((key) => PERSON_KEY.exec(key)?.[1] ?? []))];
  const isOnRail = (pubkey: string): boolean => railDms.includes(pubkey);
  const removeFromRail = (pubkey: string): void => remove(dmReadKey(pubkey));
  const addToRail = (pubkey: string): void => {
    if (isOnRail(pubkey)) return;
    const item = { type: 'item', key: dmReadKey(pubkey) } as const;
    updateConfig((config) => ({ ...config, railLayout: normalizeRailLayout([item, ...config.railLayout]) }));
  };
  return {
    /** In the order of the rail. */
    railDms,
    isOnRail,
    addToRail,
    removeFromRail,
    toggleRail: (pubkey: string): void => (isOnRail(pubkey) ? removeFromRail(pubkey) : addToRail(pubkey)),
  };
}
