// What members keep together beside their channels. Each sort of it has a stream of its own under each root: members
// write to the newest and read all that they can.
import { sha256 } from '@noble/hashes/sha2.js';
import { utf8ToBytes } from '@noble/hashes/utils.js';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { deriveChannelStreamKey } from '../keys/stream-keys.ts';
import type { Community, Epoch, StreamKey } from '../types.ts';

/** Followed live and read whole. */
export const APP_DATA = {
  dialogs: 'app.ostrel.dialogs.v1',
  definitions: 'app.ostrel.definitions.v1',
  topicMoves: 'app.ostrel.topic-moves.v1',
  /** What members say about themselves. */
  facets: 'app.ostrel.facets.v1',
} as const;
export type AppDataId = (typeof APP_DATA)[keyof typeof APP_DATA];

/** Names the stream, and stands in the "d" tag of what is written there. */
export const appDataLabel = (appId: AppDataId, communityIdHex: CommunityId): string => `${appId}:${communityIdHex}`;

/** Whether an entry is of this sort, by its "d" tag. Where a newer entry takes an older one's place, its own name follows. */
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

export const heldAppDataStreamKeys = ({ heldRoots, idHex }: Community): StreamKey[] =>
  Object.values(APP_DATA).flatMap((appId) =>
    heldRoots.map(({ key, epoch }) => appDataStreamKey(key, appDataLabel(appId, idHex), epoch)),
  );
