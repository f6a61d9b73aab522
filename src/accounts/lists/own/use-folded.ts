import { replaceEqualDeep } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { readFolded, subscribeFolded } from '#src/core/store/fold-cache.ts';

/** A value in the device's fold cache, kept up to date. Undefined while loading, null when there is none. */
export function useFolded<Value>(key: string | undefined): Value | null | undefined {
  const [read, setRead] = useState<{ readonly key: string; readonly value: Value | null }>();
  useEffect(() => {
    if (!key) return undefined;
    let isWanted = true;
    const load = async () => {
      const value = (await readFolded<Value>(key)) ?? null;
      if (isWanted) setRead((before) => replaceEqualDeep(before, { key, value }));
    };
    void load();
    const stopListening = subscribeFolded((changed) => changed === key && void load());
    return () => {
      isWanted = false;
      stopListening();
    };
  }, [key]);
  return read?.key === key ? read?.value : undefined;
}
