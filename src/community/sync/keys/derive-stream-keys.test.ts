import { expect, test } from 'vitest';
import { runExitResets } from '#src/core/exit-resets.ts';
import {
  clearStreamKeys,
  deriveStreamKey,
  exportStreamKeys,
  type StreamKeyInput,
} from '#src/community/protocol/keys/stream-key-memo.ts';
import { deriveStreamKeys } from './derive-stream-keys.ts';

test('deriveStreamKeys derives the same keys as deriveStreamKey, and caches none after a logout', async () => {
  const bytes = new Uint8Array(32).fill(7);
  const inputs = [1, 2].map((epoch): StreamKeyInput => ['tavrine/channel', bytes, bytes, epoch]);
  for (const input of inputs) deriveStreamKey(...input);
  const expected = exportStreamKeys(10);
  clearStreamKeys();
  await deriveStreamKeys(inputs);
  expect(exportStreamKeys(10)).toEqual(expected);

  clearStreamKeys();
  const deriving = deriveStreamKeys(inputs);
  await runExitResets();
  await deriving;
  expect(exportStreamKeys(10)).toEqual([]);
});
