import { expect, test } from 'vitest';
import { messageExpirationSeconds } from './message-lifetime.ts';

test.each([
  [0.5, 0],
  [-1, 0],
  ['60', 0],
  [3_600.9, 3_600],
])('messageExpirationSeconds reads %j as %d seconds', (message_expiration, seconds) =>
  expect(messageExpirationSeconds({ message_expiration })).toBe(seconds),
);
