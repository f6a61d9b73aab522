import { skipToken, useQuery } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import { useWakeAt } from '#src/core/use-wake-at.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { parseAuthorityTag } from '#src/community/protocol/authority.ts';
import { isUnsentRow } from '#src/community/sync/outbox/outbox-rows.ts';
import type { ChannelRow } from '#src/community/sync/send/channel-rows.ts';
import { loadChannelMessagesById } from '#src/community/sync/store/channel-queries.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useOldKeyRules } from '#src/community/view/use-channel-rules.ts';
import { useCommunityMessageRules } from '#src/community/view/use-community-message-rules.ts';
import { pinMessage, refreshPins, resealPins, unpinMessage } from './change-pins.ts';
import {
  type ChannelPins,
  findPinChanges,
  mayPin,
  type PinChanges,
  readChannelPins,
  showPins,
} from './proof/channel-pins.ts';

/** Identifies the pinned messages that are stored on this device. */
const storedPinsKey = (channelId: string | null, ids: string) => ['tavrine', 'stored-pins', channelId, ids] as const;

const NO_ROWS: readonly ChannelRow[] = [];
const NO_PINS: ChannelPins = { pins: [], isDark: false, isBlocked: true };
/** Each member who may pin waits for a random time, so that usually only one of them writes. */
const MIN_DELAY_MS = 3_000;
const MORE_DELAY_MS = 12_000;

/** The pins of the open channel, and the actions that the user may take. */
export function useChannelPins(openedById: ReadonlyMap<string, ChannelRow>) {
  const { channel, community, control, me } = useCommunityPage();
  const read = usePinList();
  const pin = useCommunityChange(community, pinMessage);
  const unpin = useCommunityChange(community, unpinMessage);
  const refresh = useCommunityChange(community, refreshPins);
  const reseal = useCommunityChange(community, resealPins);

  const { banned, canDelete } = useCommunityMessageRules(community, false);
  const stored = useStoredPins(read.pins);
  const [foldedSecs, setFoldedSecs] = useState(nowSeconds);
  const expiries = read.pins.map(({ tags }) => expirationOf(tags) ?? Infinity).filter((secs) => secs > foldedSecs);
  useWakeAt(expiries.length > 0 ? Math.min(...expiries) * 1000 : undefined, () => setFoldedSecs(nowSeconds()));
  // What isn't signed yet may still be refused.
  const rows = [...stored, ...openedById.values()].filter((row) => !isUnsentRow(row));
  const { counts } = useOldKeyRules(community, [rows]);
  const changes = findPinChanges(
    read.pins,
    rows,
    foldedSecs,
    ({ author, ms, tags }, pinned) =>
      canDelete(author, pinned, { ms, citation: parseAuthorityTag(tags) }, channel?.idHex),
    // People who were locked out must not change what is shown above the chat.
    (edit) => !banned.has(edit.author) && counts(edit),
  );
  const canPin = control !== undefined && me !== undefined && !read.isBlocked && mayPin(control, me);

  const hasChanged = changes.edits.size + changes.deleted.size > 0;
  const isOld = channel?.isPrivate && read.epoch !== undefined && read.epoch < channel.current.epoch;
  const isDue = canPin && (hasChanged || (isOld && read.pins.length > 0));
  // Includes the channel, because epochs of different channels can be equal.
  const due = isDue ? [channel?.idHex, read.epoch, signatureOf(changes)].join('|') : '';
  useUpkeep(due, isBy(read.pins, changes, me), async () => {
    if (!channel) return;
    if (hasChanged) await refresh.mutateAsync({ channel, changes });
    // Needed even after a refresh, which writes nothing if no change could be proven.
    if (isOld) await reseal.mutateAsync({ channel });
  });
  return { channel, isDark: read.isDark, pins: showPins(read.pins, changes), changes, canPin, pin, unpin, refresh };
}

/** Includes their edits and deletions. All of these can be much older than the loaded part of the channel. */
function useStoredPins(pins: ChannelPins['pins']): readonly ChannelRow[] {
  const { channel, community } = useCommunityPage();
  const ids = pins.map(({ rumorId }) => rumorId);
  const { data = NO_ROWS } = useQuery<readonly ChannelRow[]>({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: storedPinsKey(channel?.idHex ?? null, ids.join()),
    queryFn:
      community && channel && ids.length > 0
        ? ({ signal }) => loadChannelMessagesById(community.idHex, channel.idHex, ids, { signal })
        : skipToken,
  });
  return data;
}

/** Pins are decrypted and their signatures checked here, so this must not run again for each new message. */
function usePinList(): ChannelPins {
  const { channel, community, control } = useCommunityPage();
  return control && community && channel ? readChannelPins(control, community.id, channel) : NO_PINS;
}

const signatureOf = ({ deleted, edits }: PinChanges): string =>
  [...Array.from(edits, ([id, { ms }]) => `${id}:${ms}`), ...deleted].toSorted().join('|');

/** Whether one of the changed messages is the user's own. Then no other member learns of the change earlier. */
const isBy = (pins: ChannelPins['pins'], { deleted, edits }: PinChanges, me: Pubkey | undefined): boolean =>
  pins.some(({ author, rumorId }) => author === me && (deleted.has(rumorId) || edits.has(rumorId)));

/** Runs a due task once, unless another member has completed it first. */
function useUpkeep(due: string, isOwn: boolean, task: () => Promise<unknown>): void {
  const done = useRef('');
  const run = useEffectEvent(task);
  useEffect(() => {
    if (!due || due === done.current) return undefined;
    const delayMs = isOwn ? 0 : MIN_DELAY_MS + Math.floor(Math.random() * MORE_DELAY_MS);
    const timer = setTimeout(() => {
      run().then(
        () => (done.current = due),
        () => {}, // The next change triggers another attempt, or another member does it.
      );
    }, delayMs);
    return () => clearTimeout(timer);
  }, [due, isOwn]);
}
