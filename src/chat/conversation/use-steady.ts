'use no memo';

import { useLayoutEffect, useState } from 'react';

/**
 * The same function from one draw to the next, which does what the latest one does. Whoever holds it, such as every row of
 * a list, need not draw again because the caller has made a new one. A missing function stays missing.
 *
 * It belongs to its `place`: another place gets another function, and whoever still holds the first one, such as a voice
 * message on its way to the media servers, goes on there.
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
    const own = { place, latest: act, steady: (...args: Args) => own.latest!(...args) };
    return own;
  };
  const [known, setKnown] = useState(create);
  const held = known.place === place ? known : create();
  if (held !== known) setKnown(held);
  useLayoutEffect(() => {
    if (act) held.latest = act;
  });
  return act && held.steady;
}
