// Data that members keep together outside of channels. Each kind has its own stream under each root: members write to
// the newest and read all for which they have keys.
import { sha256 } from '@noble/hashes/sha2.js';
import { utf8ToBytes } from '@noble/hashes/utils.js';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { deriveStreamKey, type StreamKeyInput } from '../keys/stream-key-memo.ts';
import { deriveChannelStreamKey } from '../keys/stream-keys.ts';
import type { Community, Epoch, StreamKey } from '../types.ts';

/** Subscribed to live and always loaded completely. */
export const APP_DATA = {
  dialogs: 'app.ostrel.dialogs.v1',
  definitions: 'app.ostrel.definitions.v1',
  topicMoves: 'app.ostrel.topic-moves.v1',
  /** What members say about themselves. */
  facets: 'app.ostrel.facets.v1',
} as const;
export type AppDataId = (typeof APP_DATA)[keyof typeof APP_DATA];

/** Identifies the stream, and is the "d" tag of the entries in it. */
export const appDataLabel = (appId: AppDataId, communityIdHex: CommunityId): string => `${appId}:${communityIdHex}`;

/**
 * Whether an entry is of this kind, judging by its "d" tag. Replaceable entries have their own name appended to the
 * label.
 */
export const isLabelled = (name: string | undefined, label: string): boolean =>
  name !== undefined && (name === label || name.startsWith(`${label}:`));

export const appDataStreamKey = (root: Uint8Array, label: string, epoch: Epoch): StreamKey =>
  deriveChannelStreamKey(root, sha256(utf8ToBytes(label)), epoch);

export const currentAppDataStreamKey = (
  { idHex, root, rootEpoch }: Pick<Community, 'idHex' | 'root' | 'rootEpoch'>,
  appId: AppDataId,
): StreamKey => appDataStreamKey(root, appDataLabel(appId, idHex), rootEpoch);

export const currentAppDataStreamKeys = (community: Community): StreamKey[] =>
  Object.values(APP_DATA).map((appId) => currentAppDataStreamKey(community, appId));

export const heldAppDataStreamKeys = (community: Community): StreamKey[] =>
  appDataStreamInputs(community).map((input) => deriveStreamKey(...input));

export const appDataStreamInputs = ({ heldRoots, idHex }: Community): StreamKeyInput[] =>
  Object.values(APP_DATA).flatMap((appId) => {
    const id = sha256(utf8ToBytes(appDataLabel(appId, idHex)));
    return heldRoots.map(({ key, epoch }): StreamKeyInput => ['tavrine/channel', key, id, epoch]);
  });
