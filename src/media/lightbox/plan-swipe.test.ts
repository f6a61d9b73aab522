import { expect, test } from 'vitest';
import { followSwipe, planSwipe, swipeAxis } from './plan-swipe.ts';

const AREA = { width: 400, height: 800, hasPrevious: true, hasNext: false };

test.each([
  ['too short to tell', 3, 3, undefined, undefined],
  ['to the previous picture', 81, 0, 'previous', 81],
  ['a fifth of the width', 80, 10, undefined, 80],
  ['where no picture is', -200, 10, undefined, -40],
  ['up and away', 20, -121, 'close', 0],
  ['not far enough down', 20, 120, undefined, 0],
])('a swipe %s', (_, dx, dy, action, shift) => {
  const axis = swipeAxis(dx, dy);
  const swipe = axis && { axis, dx, dy };
  expect([swipe && planSwipe(swipe, AREA), swipe && followSwipe(swipe, AREA)]).toEqual([action, swipe && shift]);
});
