import { useState, useSyncExternalStore } from 'react';
import { type StoredFormat, StoredValue } from './stored-value.ts';

/** A small setting of this device as React state. */
export function useLocalStorage<Value>(
  key: string,
  initialValue: Value,
): [Value, (next: Value | ((current: Value) => Value)) => void] {
  const stored = useStoredValue(key, initialValue);
  return [useSyncExternalStore(stored.subscribe, stored.read), stored.change];
}

/** Returns the same object as long as the key stays the same. */
export function useStoredValue<Value>(key: string, initialValue: Value, format?: StoredFormat<Value>) {
  const [current, setCurrent] = useState(() => new StoredValue(key, initialValue, format));
  if (current.key === key) return current;
  const next = new StoredValue(key, initialValue, format);
  setCurrent(next);
  return next;
}
