// A new key for a private channel takes a moment, and its tab can be closed meanwhile. What was asked for stands here until it
// is done, so that another tab, or the next visit, ends it.
import { randomId } from '#src/accounts/signers/random-id.ts';
import { deviceMs } from '#src/core/clock.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { CHANNEL_REKEYS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { parseEpoch } from '#src/community/protocol/keys/key-info.ts';
import type { Epoch } from '#src/community/protocol/types.ts';
import type { ChannelRekeyRequest } from './types.ts';

interface StoredRequest extends Omit<ChannelRekeyRequest, 'epoch'> {
  /** Of the key that is to be replaced, in decimal. Until it is this one's turn, it may be any. */
  readonly epoch?: string;
  readonly notedMs: number;
}

export interface ChannelRekeyNote {
  readonly id: string;
  readonly request: ChannelRekeyRequest;
}

/** Members may have been let in since then. Who must not have the key any more is found by the duties as well. */
const LASTING_MS = 3_600_000;

const notes = new KvPrefixMap<StoredRequest>({ prefix: CHANNEL_REKEYS_PREFIX });

export const onChannelRekeyNotes = notes.subscribe.bind(notes);
export const channelRekeyNotesReady = (): Promise<void> => notes.ready();

const placeOf = (self: Pubkey, communityId: CommunityId): string => `${self}:${communityId}:`;

export function noteChannelRekey(
  self: Pubkey,
  communityId: CommunityId,
  request: ChannelRekeyRequest,
): ChannelRekeyNote {
  const id = placeOf(self, communityId) + randomId();
  storeRequest(id, request);
  return { id, request };
}

/** From now on it is done as soon as the channel has another key than this one. */
export const beginChannelRekey = ({ id, request }: ChannelRekeyNote, epoch: Epoch): void =>
  storeRequest(id, { ...request, epoch });

/** Resolves when other tabs know it. */
export const endChannelRekey = ({ id }: ChannelRekeyNote): Promise<void> => notes.update(id, () => undefined);

export const channelRekeyNotes = (self: Pubkey, communityId: CommunityId): ChannelRekeyNote[] =>
  notes.ids().flatMap((id) => {
    const stored = id.startsWith(placeOf(self, communityId)) ? notes.get(id) : undefined;
    return stored ? (parseNote(id, stored) ?? []) : [];
  });

/** As the device has it now; nothing when another tab has just ended it. */
export async function latestChannelRekey({ id }: ChannelRekeyNote): Promise<ChannelRekeyNote | undefined> {
  const stored = await notes.latest(id);
  return stored && parseNote(id, stored);
}

const storeRequest = (id: string, { epoch, ...request }: ChannelRekeyRequest): void =>
  notes.set(id, { ...request, notedMs: deviceMs(), ...(epoch !== undefined && { epoch: String(epoch) }) });

function parseNote(id: string, { epoch: text, notedMs, ...request }: StoredRequest): ChannelRekeyNote | undefined {
  if (Math.abs(deviceMs() - notedMs) > LASTING_MS) {
    notes.delete(id);
    return undefined;
  }
  const epoch = parseEpoch(text);
  return { id, request: { ...request, ...(epoch !== undefined && { epoch }) } };
}
