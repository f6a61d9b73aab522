// Replaces a private channel's key and sends the new one to all remaining readers.
import { bytesToHex } from '@noble/hashes/utils.js';
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { mintedKeyReadersName } from '#src/core/names/kv-prefixes.ts';
import { readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { translate } from '#src/i18n/translate.ts';
import { wrapEpochKey } from '#src/community/protocol/blobs/key-blobs.ts';
import {
  groupRekeyChunks,
  type RekeyRotation,
  rotationPublishedMs,
} from '#src/community/protocol/blobs/rekey-rotation.ts';
import { epochKeyCommitment } from '#src/community/protocol/keys/entity-ids.ts';
import { deriveRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { ChannelKey, Community, ControlState, Hex64 } from '#src/community/protocol/types.ts';
import { channelDisplayName } from '../channels/build-channel-list.ts';
import { authorityCitationFor } from '../control/authority-citation.ts';
import { mintRekeyKey } from '../keys/minted-keys.ts';
import { openChannelKey } from './adopt-channel-keys.ts';
import { isServed } from './adopt-root.ts';
import { announceCopies } from './announce-copies.ts';
import { partBudget } from './announce-part.ts';
import { encryptForMembers } from './encrypt-for-members.ts';
import { keyReaderOf } from './key-reader.ts';
import { readRekeyScopes, storedRekeyChunks } from './read-rekey-scopes.ts';
import { REKEY_TEXTS } from './rekey-texts.ts';
import type { KeyAccess } from './types.ts';
import { withNewChannelKey } from './with-new-root.ts';

const EARLIER_ROTATION_LANDING = {
  id: 'useRekey.earlierRotationLanding',
  defaultMessage: "An earlier change of this channel's key is still under way. Try again in a moment.",
};

export interface ChannelRotation {
  readonly community: Community;
  readonly state: ControlState | undefined;
  /** With the key to be replaced. */
  readonly channel: ChannelKey;
  /** All members who get the new key, including this account. */
  readonly recipients: readonly Pubkey[];
  /** Members who must not get it. */
  readonly removed: readonly Pubkey[];
  /** This account's earlier announcement of a replacement for the same key. */
  readonly earlier?: RekeyRotation | undefined;
}

/**
 * Resolves to the channel with its new key once relays have it. A retry sends the same key as the first attempt. If a
 * member who now has to be removed already received that, the rotation is completed and then replaced by another one.
 */
export async function rotateChannelKey(access: KeyAccess, rotation: ChannelRotation): Promise<ChannelKey> {
  const { channel, earlier, recipients, removed } = rotation;
  const staying = new Set(recipients);
  const served = (await readFolded<Pubkey[]>(readersNameOf(rotation))) ?? [];
  const reader = keyReaderOf(access.user);
  const knownKey = earlier && reader && (await openChannelKey(earlier, reader));
  const isLeaked =
    served.some((member) => !staying.has(member)) ||
    (earlier !== undefined && removed.some((member) => isServed(earlier, member)));
  if (!isLeaked) {
    const isOut = earlier?.complete && recipients.every((member) => isServed(earlier, member));
    if (!isOut || !knownKey) return announceKey(access, rotation, knownKey);
    return withNewChannelKey(channel, { epoch: earlier.newEpoch, key: knownKey }, publishedSecs(earlier));
  }

  if (served.length === 0 && !(earlier?.complete && knownKey)) throw new Error(translate(EARLIER_ROTATION_LANDING));
  const isFinished = earlier?.complete === true && knownKey !== undefined;
  const next = isFinished
    ? withNewChannelKey(channel, { epoch: earlier.newEpoch, key: knownKey }, publishedSecs(earlier))
    : await announceKey(access, { ...rotation, recipients: served }, knownKey);
  return rotateChannelKey(access, { ...rotation, channel: next, earlier: undefined });
}

const publishedSecs = (rotation: RekeyRotation): number => Math.floor(rotationPublishedMs(rotation) / 1000);

const commitmentOf = ({ epoch, key }: ChannelKey): Hex64 => bytesToHex(epochKeyCommitment(epoch, key));

const readersNameOf = ({ channel, community }: ChannelRotation): string =>
  mintedKeyReadersName(community.idHex, bytesToHex(channel.id), channel.epoch + 1n, commitmentOf(channel));

async function announceKey(
  access: KeyAccess,
  rotation: ChannelRotation,
  knownKey: Uint8Array | undefined,
): Promise<ChannelKey> {
  const { secrets, user } = access;
  const { channel, community, recipients, state } = rotation;
  const idHex = bytesToHex(channel.id) as ChannelId;
  const epoch = channel.epoch + 1n;
  const step = { scopeHex: idHex, newEpoch: epoch, prevEpoch: channel.epoch, prevCommit: commitmentOf(channel) };
  const key = knownKey ?? (await mintRekeyKey(secrets, community.idHex, idHex, epoch, step.prevCommit));
  const plain = wrapEpochKey(channel.id, epoch, key);
  // Announcements of a different key can't be continued.
  const begun = knownKey && rotation.earlier;
  const waiting = recipients.filter((member) => !begun || !isServed(begun, member));
  const copies = await encryptForMembers(user, waiting, idHex, epoch, () => plain);
  // From here on, these members may have the key.
  await writeFolded(readersNameOf(rotation), [...recipients]);

  const ms = nowMs();
  const channelName = channelDisplayName(community, state, idHex);
  await announceCopies(access, community, {
    step,
    streamKey: deriveRekeyPseudonymKey(community.root, channel.id, epoch),
    copies,
    begun,
    ms,
    authority: authorityCitationFor(community, state, user.pubkey),
    budget: await partBudget(community),
    failure: translate(REKEY_TEXTS.noRelayAcceptedChannelRotation, { channel: channelName }),
  });
  return withNewChannelKey(channel, { epoch, key }, begun ? publishedSecs(begun) : Math.floor(ms / 1000));
}

/**
 * This account's announcements that replace the current keys of these channels, possibly from another device. Rejects
 * if no relay answered, because it isn't known then who has which key.
 */
export async function findOwnChannelRotations(
  pool: KeyAccess['pool'],
  community: Community,
  channels: readonly ChannelKey[],
  self: Pubkey,
): Promise<ReadonlyMap<ChannelId, RekeyRotation>> {
  if (channels.length === 0) return new Map();
  const keys = channels.map(({ epoch, id }) => deriveRekeyPseudonymKey(community.root, id, epoch + 1n));
  const { rows, wholeRelays } = await readRekeyScopes(pool, community, [{ keys }]);
  if (wholeRelays.length === 0) throw new Error(translate(REKEY_TEXTS.noRelayAcceptedRotation));
  const wanted = channels.map(({ epoch, id }) => ({ scopeIdHex: bytesToHex(id), newEpoch: epoch + 1n }));
  const commitments = new Set(channels.map(commitmentOf));
  const own = groupRekeyChunks(await storedRekeyChunks(community, wanted, rows)).filter(
    ({ prevCommit, rotator }) => rotator === self && commitments.has(prevCommit),
  );
  return new Map(own.map((rotation) => [rotation.scopeHex as ChannelId, rotation]));
}
