// The pins that members of a channel see: the current list, updated by later edits and deletions in the channel.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { withoutRemovedFiles } from '#src/chat/timeline/fold/kept-attachments.ts';
import { firstETagId } from '#src/chat/timeline/fold/message-references.ts';
import { tagValues } from '#src/core/nostr/tags.ts';
import { pinsEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { CHANNEL_EDIT_KIND } from '#src/community/protocol/kinds.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community, CommunityChannel, ControlState, Epoch } from '#src/community/protocol/types.ts';
import { type SealedRow, verifyPinEntry } from './pin-entry.ts';
import { readPinList } from './pin-list.ts';
import type { VerifiedPin } from './types.ts';

export interface ChannelPins {
  /** Newest message first. */
  readonly pins: readonly VerifiedPin[];
  /** Whether there are pins that are encrypted with a key which this member doesn't have. */
  readonly isDark: boolean;
  /** Whether the content of the list is uncertain, so that writing a new one could lose pins. */
  readonly isBlocked: boolean;
  /** The epoch of the key that encrypts a private channel's list. */
  readonly epoch?: Epoch;
}

export function readChannelPins(
  { incomplete, pinLists }: Pick<ControlState, 'incomplete' | 'pinLists'>,
  communityId: Community['id'],
  channel: Pick<CommunityChannel, 'id' | 'idHex' | 'publicUntil' | 'streams'>,
): ChannelPins {
  const entity = bytesToHex(pinsEntityId(communityId, channel.id));
  const { entries, epoch, isDark } = readPinList(pinLists.get(entity)?.content ?? '', channel);
  const pins = new Map<EventId, VerifiedPin>();
  for (const entry of entries) {
    const pin = verifyPinEntry(entry, channel.idHex);
    if (pin && !pins.has(pin.rumorId)) pins.set(pin.rumorId, pin);
  }
  return {
    pins: [...pins.values()].toSorted((a, b) => b.ms - a.ms),
    isDark,
    isBlocked: isDark || incomplete.has(entity),
    ...(epoch !== undefined && { epoch }),
  };
}

export const mayPin = ({ ownerHex, roster }: Pick<ControlState, 'ownerHex' | 'roster'>, member: Pubkey): boolean =>
  hasCommunityPermission(roster, member, ownerHex, PERMISSIONS.PIN_MESSAGES);

/** Edits and deletions of pinned messages since they were pinned. */
export interface PinChanges {
  /** The newest edit of each message, unless the pin already contains it. */
  readonly edits: ReadonlyMap<EventId, SealedRow>;
  /** Includes messages that have expired. */
  readonly deleted: ReadonlySet<EventId>;
}

/**
 * Only the author can change the text of a pin, by an edit that `counts` accepts. Others may delete the message if the
 * channel's rules allow it.
 */
export function findPinChanges(
  pins: readonly VerifiedPin[],
  rows: Iterable<SealedRow>,
  nowSecs: number,
  canDelete: (row: SealedRow, author: Pubkey) => boolean = () => false,
  counts: (edit: SealedRow) => boolean = () => true,
): PinChanges {
  const byId = new Map<string, VerifiedPin>(pins.map((pin) => [pin.rumorId, pin]));
  const edits = new Map<EventId, SealedRow>();
  const deleted = new Set(pins.flatMap(({ rumorId, tags }) => (isExpired(tags, nowSecs) ? rumorId : [])));
  for (const row of byId.size > 0 ? rows : []) {
    for (const id of row.kind === DELETION_KIND ? tagValues(row.tags, 'e') : []) {
      const pin = byId.get(id);
      if (pin && (pin.author === row.author || canDelete(row, pin.author))) deleted.add(pin.rumorId);
    }
    const edited = row.kind === CHANNEL_EDIT_KIND ? byId.get(firstETagId(row) ?? '') : undefined;
    if (edited?.author !== row.author || !counts(row)) continue;
    const { rumorId } = edited;
    if (row.ms > Math.max(edited.edited?.ms ?? -1, edits.get(rumorId)?.ms ?? -1)) edits.set(rumorId, row);
  }
  return { edits, deleted };
}

export interface ShownPin extends VerifiedPin {
  /** Whether the pin lacks the author's latest edit, which new members therefore don't see yet. */
  readonly hasStaleEdit: boolean;
}

export const showPins = (pins: readonly VerifiedPin[], { deleted, edits }: PinChanges): ShownPin[] =>
  pins
    .filter(({ rumorId }) => !deleted.has(rumorId))
    .map((pin) => {
      const edit = edits.get(pin.rumorId);
      if (!edit) return { ...pin, hasStaleEdit: false };
      const { content, ms } = edit;
      const tags = withoutRemovedFiles(pin.tags, pin.content, content);
      return { ...pin, content, tags, edited: { content, ms }, hasStaleEdit: true };
    });
