import type { ControlEdition } from '../types.ts';

/** Memoises a pure function by the identity of its argument, without keeping that alive. */
export function perObject<Key extends object, Value>(compute: (key: Key) => Value): (key: Key) => Value {
  const known = new WeakMap<Key, { readonly value: Value }>();
  return (key) => {
    let entry = known.get(key);
    if (!entry) known.set(key, (entry = { value: compute(key) }));
    return entry.value;
  };
}

export const perEdition: <Value>(read: (edition: ControlEdition) => Value) => (edition: ControlEdition) => Value =
  perObject;
