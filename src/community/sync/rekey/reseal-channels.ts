// A private channel's name and settings are encrypted in the community's entries. After a key change, they have to be
// encrypted again, because new members couldn't read them.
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

/** The channels whose metadata is encrypted with an older key or not at all. `editions`: all stored ones. */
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

/** The latest metadata by an authorised member that the available keys can decrypt. */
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

/** Encrypts the metadata with the current keys. `known`: the state to use if the latest one can't be folded. */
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
