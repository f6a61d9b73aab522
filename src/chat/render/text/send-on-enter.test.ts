import { expect, test } from 'vitest';
import { sendOnEnterFor } from './send-on-enter.ts';

test.each([
  [undefined, false, true],
  [{ touch: true }, true, true],
  [{ desktop: false }, false, false],
])('with the preferences %j, Enter sends on a touch screen: %s, on a desktop: %s', (prefs, touch, desktop) => {
  expect([sendOnEnterFor(prefs, true), sendOnEnterFor(prefs, false)]).toEqual([touch, desktop]);
});
