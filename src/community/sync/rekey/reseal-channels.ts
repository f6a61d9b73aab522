// What a private channel is called and how it is set up stands sealed in the community's entries. After a change of its
// key somebody has to seal it anew, or new members could not read it.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { readChannel } from '#src/community/protocol/editions/edition-contents.ts';
import { buildChannelEditionRaw } from '#src/community/protocol/editions/kind-editions.ts';
import {
  type OpenedChannelSeal,
  openPrivateChannelSeal,
} from '#src/community/protocol/editions/private-channel-seal.ts';
import { resealPrivateChannel } from '#src/community/protocol/editions/seal-private-channel.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { isTenureServed } from '#src/community/protocol/roster/tenure.ts';
import type { ChannelKey, Community, ControlEdition, ControlState } from '#src/community/protocol/types.ts';
import { foldControlFromStore } from '../control/fold-control.ts';
import { loadControlEditions } from '../control/load-control-editions.ts';
import { publishControlEdition } from '../control/publish-control-edition.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { nextEditionFields } from '../control/next-edition.ts';
import type { KeyAccess } from './types.ts';

export interface ChannelReseal {
  readonly channel: ChannelKey;
  readonly content: string;
}

/** The channels whose details are still sealed under an older key, or not at all. `editions`: all that the device has. */
export function planReseals(
  state: ControlState,
  channels: readonly ChannelKey[],
  editions: readonly ControlEdition[] = [],
): ChannelReseal[] {
  return channels.flatMap((channel) => {
    const idHex = bytesToHex(channel.id) as ChannelId;
    const folded = state.channels.get(idHex);
    const head = state.heads.get(idHex);
    const earlier = lastReadable(state, channel, editions);
    const content = folded && head && resealPrivateChannel(folded, channel, bytesToHex(head.hash), earlier);
    return content ? [{ channel, content }] : [];
  });
}

/** What was last said of the channel by somebody who might, as far as its keys at hand open that. */
function lastReadable(
  { ownerHex, roster, tenure }: ControlState,
  channel: ChannelKey,
  editions: readonly ControlEdition[],
): OpenedChannelSeal | undefined {
  const idHex = bytesToHex(channel.id);
  const own = editions.filter(
    ({ author, entityId, selfHash, vsk }) =>
      vsk === EDITION.channel &&
      bytesToHex(entityId) === idHex &&
      (hasCommunityPermission(roster, author, ownerHex, PERMISSIONS.MANAGE_CHANNELS) ||
        isTenureServed(tenure, author, bytesToHex(selfHash))),
  );
  for (const edition of own.toSorted((a, b) => Number(b.version - a.version))) {
    const { metadata, sealed } = readChannel(edition) ?? {};
    if (metadata?.deleted) continue;
    const prevHex = edition.prevHash && bytesToHex(edition.prevHash);
    const opened = sealed ? openPrivateChannelSeal({ ...sealed, ...(prevHex && { prevHex }) }, channel) : undefined;
    if (opened) return opened;
    if (metadata?.name) return { metadata };
  }
  return undefined;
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
    if (!state?.rankedRoster || planReseals(state, channels).length === 0) return;
    const editions = await loadControlEditions(community.idHex);
    for (const { channel, content } of planReseals(state, channels, editions)) {
      const fields = nextEditionFields(state, community.id, user.pubkey, channel.id);
      await publishControlEdition(pool, community, user.signer, buildChannelEditionRaw(channel.id, content, fields));
      onResealed(channel);
    }
  });
}
