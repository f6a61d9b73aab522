// A channel has a key for each root of its community, and a community hundreds of channels. On a new device, that many
// keys are derived in the workers before they are needed.
import { bytesToHex } from '@noble/hashes/utils.js';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { workerPublicKeys } from '#src/core/relay/crypto-workers.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import {
  deriveStreamSecret,
  isStreamKeyKnown,
  recallStreamKey,
  type StreamKeyInput,
} from '#src/community/protocol/keys/stream-key-memo.ts';
import type { ChannelStream, CommunityChannel } from '#src/community/protocol/types.ts';
import { missingKeyOf } from '../channels/derived-streams.ts';
import { livingStreams } from '../channels/living-streams.ts';

/** Changes when the account logs out. Keys that are still being derived then aren't kept. */
let visit = Symbol('visit');

/** Afterwards, `deriveStreamKey` returns these keys without computing anything. */
export async function deriveStreamKeys(inputs: readonly StreamKeyInput[]): Promise<void> {
  registerExitReset('keys in bulk', () => {
    visit = Symbol('visit');
  });
  const before = visit;
  const missing = inputs.filter((input) => !isStreamKeyKnown(input));
  const secrets = await mapInSlices(missing, deriveStreamSecret);
  const pks = await workerPublicKeys(secrets);
  if (visit !== before) return;
  for (const [at, input] of missing.entries()) {
    const pk = pks[at];
    if (pk) recallStreamKey(input, () => ({ sk: bytesToHex(secrets[at]!), pk }));
  }
}

/** Afterwards, the keys of these streams are available without computing anything. */
export const prepareStreams = (streams: readonly ChannelStream[]): Promise<void> =>
  deriveStreamKeys(streams.map(missingKeyOf).filter((input) => input !== undefined));

/** The same for the keys under which the channels' members write. */
export const prepareStreamKeys = (channels: readonly Pick<CommunityChannel, 'streams'>[]): Promise<void> =>
  prepareStreams(channels.flatMap(livingStreams));
