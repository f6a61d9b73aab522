import { useSyncExternalStore } from 'react';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { DIALOG_BANDS_KEY } from '#src/core/names/storage-keys.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import type { StoredFormat } from '#src/core/stored-value.ts';
import { useStoredValue } from '#src/core/use-local-storage.ts';

/** Sets of dialog ids. */
export interface BandChoices {
  readonly collapsed: ReadonlySet<string>;
  /** Dialogs that are shown without a colour. */
  readonly plain: ReadonlySet<string>;
}

const NONE: BandChoices = { collapsed: new Set(), plain: new Set() };
const FORMAT: StoredFormat<BandChoices> = {
  serialize: ({ collapsed, plain }) => JSON.stringify({ collapsed: [...collapsed], plain: [...plain] }),
  deserialize: (text) => {
    const { collapsed, plain } = parseJsonObject(text) ?? {};
    return { collapsed: idsIn(collapsed), plain: idsIn(plain) };
  },
};

const idsIn = (list: unknown): ReadonlySet<string> => new Set(Array.isArray(list) ? list.filter(isHex64) : []);

/** The dialogs that are collapsed or without a colour, on this device only. */
export function useBandChoices() {
  const stored = useStoredValue(DIALOG_BANDS_KEY, NONE, FORMAT);
  const choices = useSyncExternalStore(stored.subscribe, stored.read);
  return {
    choices,
    toggle: (choice: keyof BandChoices, dialogId: string) =>
      stored.change((before) => {
        const ids = new Set(before[choice]);
        if (!ids.delete(dialogId)) ids.add(dialogId);
        return { ...before, [choice]: ids };
      }),
  };
}
