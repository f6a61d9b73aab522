// For tests: wraps of messages in a channel, and shorter time-outs.
import { vi } from 'vitest';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { encryptForStream } from '#src/community/protocol/codec/stream-cipher.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { ENCRYPTED_SEAL_KIND, STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { buildChannelRumor } from '#src/community/sync/send/build-channel-rumor.ts';

export function wrapText({ current }: CommunityChannel, content: string, at: number): NostrEvent {
  const { convKey, pk, sk } = current.group;
  const wrap = { kind: STREAM_WRAP_KIND, content: encryptForStream(convKey, content), tags: [], created_at: at };
  return signWithSecretKey(wrap, sk!, pk);
}

/** One message per given second. */
export const wrapMessages = (
  channel: CommunityChannel,
  { pubkey: sender, signer }: SignedInUser,
  seconds: readonly number[],
): Promise<NostrEvent[]> =>
  Promise.all(
    seconds.map(async (at, index) => {
      const rumor = buildChannelRumor({ content: `message ${index}` }, { channel, sender, ms: at * 1000 });
      const seal = await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, channel.current.group, signer);
      return wrapText(channel, JSON.stringify(seal), at);
    }),
  );

/** Shortens the time-outs for dead relays. */
export function shortenWaits(): void {
  const [later, timeout] = [setTimeout, AbortSignal.timeout.bind(AbortSignal)];
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(((action: () => void, ms = 0, ...given: []) =>
    later(action, ms / 10, ...given)) as typeof setTimeout);
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => timeout(ms / 10));
}
