// Changes to a channel's pins. Each writes the whole list. Rejects with a message for the user.
import type { EventId } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { buildControlEditionRumor } from '#src/community/protocol/editions/build-control-edition.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { pinsEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import type { ChannelStream, CommunityChannel } from '#src/community/protocol/types.ts';
import { publishControlEdition } from '#src/community/sync/control/publish-control-edition.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { type CommunityAccess, newestControlState } from '#src/community/admin/community-access.ts';
import { withSeal } from './find-message-seal.ts';
import { mayPin, type PinChanges, readChannelPins } from './proof/channel-pins.ts';
import { attachPinEdit, buildPinEntry, type PinFailure, type SealedRow } from './proof/pin-entry.ts';
import { fitsPinList, MAX_PINS, writePinList } from './proof/pin-list.ts';
import type { PinEntry, VerifiedPin } from './proof/types.ts';

const TEXTS = messageDescriptorMap({
  notReady: { id: 'usePins.notReady', defaultMessage: 'Not ready.' },
  limitReached: {
    id: 'usePins.limitReached',
    defaultMessage: 'This channel already has {max} pins. Unpin one first.',
  },
  noRoom: {
    id: 'usePins.noRoom',
    defaultMessage: 'The pins of this channel have no room for such a long message. Unpin another one first.',
  },
  tooLong: { id: 'usePins.tooLong', defaultMessage: 'This message is too long to be pinned.' },
});
const FAILURES = messageDescriptorMap({
  'no-seal': {
    id: 'usePins.failure.noSeal',
    defaultMessage:
      "This message's original signature wasn't kept, so it can't be proven. Messages received from now on can be pinned.",
  },
  pending: {
    id: 'usePins.failure.pending',
    defaultMessage: 'This message is still being sent. Try pinning it again in a moment.',
  },
  'not-encrypted': { id: 'usePins.failure.notEncrypted', defaultMessage: 'Only chat messages can be pinned.' },
  'bad-payload': {
    id: 'usePins.failure.badPayload',
    defaultMessage: 'You no longer have the keys to this message.',
  },
  unverifiable: {
    id: 'usePins.failure.unverifiable',
    defaultMessage: "It can't be proven who wrote this message, so it can't be pinned.",
  },
}) satisfies Record<PinFailure, unknown>;

interface OfChannel {
  readonly channel: CommunityChannel;
}

export const pinMessage = (
  access: CommunityAccess,
  { channel, row }: OfChannel & { readonly row: SealedRow },
): Promise<void> =>
  editPins(access, channel, async (pins) => {
    if (pins.some(({ rumorId }) => rumorId === row.rumorId)) return undefined;
    if (pins.length >= MAX_PINS) throw new Error(translate(TEXTS.limitReached, { max: MAX_PINS }));
    const next = [await proveMessage(access, streamsOf(channel, row), row), ...entriesOf(pins)];
    if (!fitsPinList(next, sealOf(channel))) throw new Error(translate(pins.length > 0 ? TEXTS.noRoom : TEXTS.tooLong));
    return next;
  });

export const unpinMessage = (
  access: CommunityAccess,
  { channel, rumorId: unpinned }: OfChannel & { readonly rumorId: EventId },
): Promise<void> => editPins(access, channel, (pins) => entriesOf(pins.filter(({ rumorId }) => rumorId !== unpinned)));

/**
 * Updates the pins after authors have edited or deleted their messages. Edits for which the list has no room are left
 * out, because deleted messages must disappear from it in any case. Resolves to the number of changed pins.
 */
export async function refreshPins(
  access: CommunityAccess,
  { changes: { deleted, edits }, channel }: OfChannel & { readonly changes: PinChanges },
): Promise<number> {
  const sealed = new Map<EventId, SealedRow>();
  await Promise.all(
    Array.from(edits, async ([rumorId, edit]) => {
      sealed.set(rumorId, await withSeal(access, streamsOf(channel, edit), edit));
    }),
  );
  let changed = 0;
  await editPins(access, channel, (pins) => {
    const kept = pins.filter(({ rumorId }) => !deleted.has(rumorId));
    let entries = entriesOf(kept);
    for (const [index, { entry, rumorId }] of kept.entries()) {
      const edit = sealed.get(rumorId);
      if (!edit) continue;
      const edited = entries.with(index, attachWithAny(entry, edit, streamsOf(channel, edit)));
      if (fitsPinList(edited, sealOf(channel))) entries = edited;
    }
    changed = pins.length - kept.length + entries.filter((entry, index) => entry !== kept[index]?.entry).length;
    return changed > 0 ? entries : undefined;
  });
  return changed;
}

/** Encrypts a private channel's list with its current key, for members who don't have the older ones. */
export const resealPins = (access: CommunityAccess, { channel }: OfChannel): Promise<void> =>
  editPins(access, channel, (pins, epoch) =>
    pins.length > 0 && epoch !== undefined && epoch < channel.current.epoch ? entriesOf(pins) : undefined,
  );

type NextList = readonly PinEntry[] | undefined;

/** `plan` receives the latest list and returns the next one, or `undefined` if nothing changes. */
const editPins = (
  { community, pool, user }: CommunityAccess,
  channel: CommunityChannel,
  plan: (pins: readonly VerifiedPin[], epoch: bigint | undefined) => NextList | Promise<NextList>,
): Promise<void> =>
  runSerialByKey(community.idHex, async () => {
    const state = await newestControlState(community);
    const { epoch, isBlocked, pins } = readChannelPins(state, community.id, channel);
    if (isBlocked || !mayPin(state, user.pubkey)) throw new Error(translate(TEXTS.notReady));
    const entries = await plan(pins, epoch);
    if (!entries) return;
    const entityId = pinsEntityId(community.id, channel.id);
    const edition = buildControlEditionRumor({
      ...nextEditionFields(state, community.id, user.pubkey, entityId),
      vsk: EDITION.pins,
      entityId,
      content: writePinList(entries, sealOf(channel)),
    });
    await publishControlEdition(pool, community, user.signer, edition);
  });

/** The key that encrypts a private channel's list. */
const sealOf = ({ current, isPrivate }: CommunityChannel): ChannelStream | undefined =>
  isPrivate ? current : undefined;

const entriesOf = (pins: readonly VerifiedPin[]): PinEntry[] => pins.map(({ entry }) => entry);

/** The streams in which the message may have been written. A channel with restricted writing has several per epoch. */
function streamsOf({ current, streams }: CommunityChannel, { tags }: SealedRow): readonly ChannelStream[] {
  const epoch = tagValue(tags, 'epoch');
  const ofEpoch = streams.filter((stream) => String(stream.epoch) === epoch);
  return ofEpoch.length > 0 ? ofEpoch : [current];
}

async function proveMessage(
  access: CommunityAccess,
  streams: readonly ChannelStream[],
  row: SealedRow,
): Promise<PinEntry> {
  const sealed = await withSeal(access, streams, row);
  let failure: PinFailure = 'bad-payload';
  for (const { group } of streams) {
    const entry = buildPinEntry(sealed, group.convKey);
    if (typeof entry === 'object') return entry;
    failure = entry;
    if (entry !== 'bad-payload') break;
  }
  throw new Error(translate(FAILURES[failure]));
}

function attachWithAny(entry: PinEntry, edit: SealedRow, streams: readonly ChannelStream[]): PinEntry {
  for (const { group } of streams) {
    const edited = attachPinEdit(entry, edit, group.convKey);
    if (edited !== entry) return edited;
  }
  return entry;
}
