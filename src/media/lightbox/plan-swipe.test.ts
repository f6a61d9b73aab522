import { expect, test } from 'vitest';
import { followSwipe, planSwipe, swipeAxis } from './plan-swipe.ts';

const AREA = { width: 400, height: 800, hasPrevious: true, hasNext: false };

test.each([
  ['too short to have a direction', 3, 3, undefined, undefined],
  ['of more than a fifth of the width', 81, 0, 'previous', 81],
  ['of a fifth of the width', 80, 10, undefined, 80],
  ['towards a missing image', -200, 10, undefined, -40],
  ['far enough up', 20, -121, 'close', 0],
  ['not far enough down', 20, 120, undefined, 0],
])('planSwipe for a swipe %s', (_, dx, dy, action, shift) => {
  const axis = swipeAxis(dx, dy);
  const swipe = axis && { axis, dx, dy };
  expect([swipe && planSwipe(swipe, AREA), swipe && followSwipe(swipe, AREA)]).toEqual([action, swipe && shift]);
});
