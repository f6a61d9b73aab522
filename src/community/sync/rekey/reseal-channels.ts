// What a private channel is called and how it is set up stands sealed in the community's entries. After a change of its
// key somebody has to seal it anew, or new members could not read it.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { buildChannelEditionRaw } from '#src/community/protocol/editions/kind-editions.ts';
import { resealPrivateChannel } from '#src/community/protocol/editions/seal-private-channel.ts';
import type { ChannelKey, Community, ControlState } from '#src/community/protocol/types.ts';
import { foldControlFromStore } from '../control/fold-control.ts';
import { nextEditionFields } from '#src/community/protocol/editions/next-edition.ts';
import { publishControlEdition } from '../control/publish-control-edition.ts';
import { runSerialByKey } from '../control/run-serial-by-key.ts';
import type { KeyAccess } from './types.ts';

export interface ChannelReseal {
  readonly channel: ChannelKey;
  readonly content: string;
}

/** The channels whose details are still sealed under an older key, or not at all. */
export function planReseals(state: ControlState, channels: readonly ChannelKey[]): ChannelReseal[] {
  return channels.flatMap((channel) => {
    const idHex = bytesToHex(channel.id) as ChannelId;
    const folded = state.channels.get(idHex);
    const head = state.heads.get(idHex);
    const content = folded && head && resealPrivateChannel(folded, channel, bytesToHex(head.hash));
    return content ? [{ channel, content }] : [];
  });
}

/** Seals them under the keys at hand. `known` is the state to go by when the device can't fold the newest. */
export function resealChannels(
  { pool, user }: Pick<KeyAccess, 'pool' | 'user'>,
  community: Community,
  known: ControlState | undefined,
  channels: readonly ChannelKey[],
  onResealed: (channel: ChannelKey) => void = () => {},
): Promise<void> {
  return runSerialByKey(community.idHex, async () => {
    const state = await foldControlFromStore(community).catch(() => known);
    if (!state?.rankedRoster) return;
    for (const { channel, content } of planReseals(state, channels)) {
      const fields = nextEditionFields(state, community.id, user.pubkey, channel.id);
      await publishControlEdition(pool, community, user.signer, buildChannelEditionRaw(channel.id, content, fields));
      onResealed(channel);
    }
  });
}
