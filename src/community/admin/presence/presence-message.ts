// Messages with which members announce their presence. Relays forward them without storing them, and only members can
// decrypt them.
import { sha256 } from '@noble/hashes/sha2.js';
import { utf8ToBytes } from '@noble/hashes/utils.js';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Community, PlainRumor, StreamKey, StreamRumor } from '#src/community/protocol/types.ts';

const PRESENCE_APP = 'app.ostrel.presence.v1';
const PRESENCE_KIND = 20_001;
const STATES = ['online', 'away', 'offline'] as const;

export type PresenceState = (typeof STATES)[number];

export interface PresenceMessage {
  /** One per open page of a member. */
  readonly session: string;
  readonly state: PresenceState;
}

/** Derived like a channel's stream, for a channel that doesn't exist. */
export const presenceStreamKey = ({ idHex, root, rootEpoch }: Community): StreamKey =>
  deriveChannelStreamKey(root, sha256(utf8ToBytes(`${PRESENCE_APP}:${idHex}`)), rootEpoch);

export const buildPresenceRumor = (
  community: CommunityId,
  { session, state }: PresenceMessage,
  pubkey: Pubkey,
  ms: number,
): StreamRumor =>
  buildStreamRumor({
    kind: PRESENCE_KIND,
    content: JSON.stringify({ app: PRESENCE_APP, community, session, state }),
    pubkey,
    ms,
  });

export function parsePresence(
  { content, kind }: Pick<PlainRumor, 'content' | 'kind'>,
  communityId: CommunityId,
): PresenceMessage | undefined {
  const message = kind === PRESENCE_KIND ? parseJsonObject(content) : undefined;
  const { app, community, session } = message ?? {};
  const state = STATES.find((known) => known === message?.state);
  const isOurs = app === PRESENCE_APP && community === communityId;
  return isOurs && state && typeof session === 'string' && /^[\da-f-]{36}$/.test(session)
    ? { session, state }
    : undefined;
}
