import { useEffect, useEffectEvent, useRef, useState } from 'react';

interface LocalStorageFormat<Value> {
  readonly serialize?: (value: Value) => string;
  readonly deserialize?: (text: string) => Value;
}

/** A small choice of this device as state. Other tabs follow it; storage that fails costs only the memory of it. */
export function useLocalStorage<Value>(
  key: string,
  initialValue: Value,
  { serialize = JSON.stringify, deserialize = JSON.parse }: LocalStorageFormat<Value> = {},
): [Value, (next: Value | ((current: Value) => Value)) => void] {
  const [value, setValue] = useState(() => load(key, initialValue, deserialize));
  /** Ahead of `value` while several changes come in one event. */
  const latest = useRef(value);

  const show = (next: Value) => {
    latest.current = next;
    setValue(() => next);
  };
  const reload = useEffectEvent((from: string) => {
    const stored = load(from, initialValue, deserialize);
    if (serialize(stored) !== serialize(latest.current)) show(stored);
  });
  const follow = useEffectEvent((text: string) => {
    try {
      show(deserialize(text));
    } catch (error) {
      console.warn(`Failed to sync ${key} from localStorage:`, error);
    }
  });

  useEffect(() => {
    // Another key, or text written since the first render: no event tells of either.
    reload(key);
    const onStorage = (event: StorageEvent) => {
      if (event.key === key && event.newValue !== null) follow(event.newValue);
    };
    window.addEventListener('storage', onStorage);
    return () => window.removeEventListener('storage', onStorage);
  }, [key]);

  const change = (next: Value | ((current: Value) => Value)) => {
    const changed = next instanceof Function ? next(latest.current) : next;
    if (Object.is(changed, latest.current)) return;
    try {
      localStorage.setItem(key, serialize(changed));
    } catch (error) {
      console.warn(`Failed to save ${key} to localStorage:`, error);
    }
    show(changed);
  };
  return [value, change];
}

function load<Value>(key: string, initialValue: Value, deserialize: (text: string) => Value): Value {
  try {
    const text = localStorage.getItem(key);
    return text ? deserialize(text) : initialValue;
  } catch (error) {
    console.warn(`Failed to load ${key} from localStorage:`, error);
    return initialValue;
  }
}
