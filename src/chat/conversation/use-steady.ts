'use no memo';

import { useLayoutEffect, useState } from 'react';

/**
 * Returns a function with a stable identity that calls the latest `act`. Components that receive it, such as rows of a
 * list, needn't render again when the caller creates a new function. An undefined function remains undefined.
 *
 * The function belongs to its `place`: another place gets another function. Code that still holds the previous one,
 * such as an upload of a voice message, continues with the previous place.
 */
export function useSteady<Args extends readonly unknown[], Result>(
  act: (...args: Args) => Result,
  place?: string,
): (...args: Args) => Result;
export function useSteady<Args extends readonly unknown[], Result>(
  act: ((...args: Args) => Result) | undefined,
  place?: string,
): ((...args: Args) => Result) | undefined;
export function useSteady<Args extends readonly unknown[], Result>(
  act: ((...args: Args) => Result) | undefined,
  place?: string,
): ((...args: Args) => Result) | undefined {
  const create = () => {
    const entry = { place, latest: act, steady: (...args: Args) => entry.latest!(...args) };
    return entry;
  };
  const [known, setKnown] = useState(create);
  const held = known.place === place ? known : create();
  if (held !== known) setKnown(held);
  useLayoutEffect(() => {
    if (act) held.latest = act;
  });
  return act && held.steady;
}
