import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { expect, test, vi } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import type { EventTemplate } from '#src/core/contracts/events.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import { openTogether } from './open-together.ts';

test('workers open messages, and reject a forged one', async () => {
  // On a busy machine the page would time out waiting for the workers and do the work itself.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // A machine with two cores has none to spare for workers.
  vi.spyOn(navigator, 'hardwareConcurrency', 'get').mockReturnValue(8);
  const idHex = '4d'.repeat(32) as ChannelId;
  const group = deriveChannelStreamKey(randomKey32(), randomKey32(), 1);
  const sk = generateSecretKey();
  const signEvent = async (template: EventTemplate) => finalizeEvent(template, sk);
  const wrapOf = async (content: string, isForged: boolean) => {
    const tags = channelBindingTags(idHex, 1n);
    const rumor = buildStreamRumor({ kind: 9, content, tags, pubkey: getPublicKey(sk) as Pubkey, ms: 1_000 });
    const seal = await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, group, { signEvent });
    return wrapStreamSeal(isForged ? { ...seal, sig: 'ab'.repeat(64) } : seal, group, nowSeconds());
  };
  const [sound, forged] = [await wrapOf('hello', false), await wrapOf('hello', true)];
  const wraps = Array.from({ length: 100 }, (_, index) => (index % 2 ? forged : sound));

  const posted = vi.spyOn(Worker.prototype, 'postMessage');
  const ended = vi.spyOn(Worker.prototype, 'terminate');
  const channel = { idHex, streams: [{ epoch: 1n, group }] };
  await openTogether(wraps, channel); // The page itself opens these while the workers start.
  const verdicts = await openTogether(wraps, channel);
  expect(verdicts[0]).toMatchObject({ content: 'hello', epoch: 1n, channelIdHex: idHex, wrapId: sound.id });
  expect(verdicts[1]).toEqual({ reason: 'refused' });
  expect(verdicts).toHaveLength(wraps.length);
  // No worker has failed, or the page would have done the work itself.
  expect(posted).toHaveBeenCalledWith(expect.objectContaining({ wraps: expect.any(String) }));
  expect(ended).not.toHaveBeenCalled();
  vi.useRealTimers();
});
