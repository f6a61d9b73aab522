// Replacing a private channel's key takes a moment, and the tab may be closed meanwhile. Requests are stored until
// completed, so that another tab or the next visit can finish them.
import { randomId } from '#src/accounts/signers/random-id.ts';
import { deviceMs } from '#src/core/clock.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { CHANNEL_REKEYS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { parseEpoch } from '#src/community/protocol/keys/key-info.ts';
import type { Epoch } from '#src/community/protocol/types.ts';
import type { ChannelRekeyRequest } from './types.ts';

interface StoredRequest extends Omit<ChannelRekeyRequest, 'epoch'> {
  /** Epoch of the key to be replaced, in decimal. Not set until the request is being processed. */
  readonly epoch?: string;
  readonly notedMs: number;
}

export interface ChannelRekeyNote {
  readonly id: string;
  readonly request: ChannelRekeyRequest;
}

/**
 * How long requests stay valid, because members may have been added since. The duties also find members who must lose
 * the key.
 */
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

/** Records the key's epoch. The request counts as completed once the channel has another key. */
export const beginChannelRekey = ({ id, request }: ChannelRekeyNote, epoch: Epoch): void =>
  storeRequest(id, { ...request, epoch });

/** Resolves when other tabs have been informed. */
export const endChannelRekey = ({ id }: ChannelRekeyNote): Promise<void> => notes.update(id, () => undefined);

export const channelRekeyNotes = (self: Pubkey, communityId: CommunityId): ChannelRekeyNote[] =>
  notes.ids().flatMap((id) => {
    const stored = id.startsWith(placeOf(self, communityId)) ? notes.get(id) : undefined;
    return stored ? (parseNote(id, stored) ?? []) : [];
  });

/** Loads the request from the device; `undefined` if another tab has just completed it. */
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
