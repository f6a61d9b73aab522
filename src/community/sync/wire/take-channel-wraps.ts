import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { nowMs, sleep } from '#src/core/clock.ts';
import { dispatchNotifyCandidates, markWrapsRouted, type NotifyCandidate } from '#src/core/wire/notify-candidates.ts';
import type { WireOutcome, WireSource } from '#src/core/wire/types.ts';
import { hasOldRows } from '#src/community/protocol/rules/old-key-rule.ts';
import type { Community, OpenedRumorRow } from '#src/community/protocol/types.ts';
import { noteStoredWraps } from '../history/note-gap.ts';
import { storedOldKeyRules } from '../opening/late-rows.ts';
import { openChatBatch } from '../opening/open-chat-batch.ts';
import { keysKnown } from '../keys/keys-known.ts';
import { ingestChannelMessages } from '../store/ingest-channel-messages.ts';
import { hasChannelListeners } from '../store/live-rows.ts';
import { markPlaneWrapsSeen } from '../store/seen-wraps.ts';
import { channelCandidates } from './channel-candidates.ts';
import { holdNewWraps, noteFirstHeard } from './new-wraps.ts';
import type { WireChannelInput } from './types.ts';

const SOON_MS = 100;

/**
 * Opens the new wraps of several channels, those on the screen first. What was written since `startSecs` can cause
 * notifications. `presentOf`: returns the current input, because keys and bans can change while messages wait.
 */
export async function takeChannelWraps(
  wraps: ReadonlyMap<WireChannelInput, readonly NostrEvent[]>,
  presentOf: (input: WireChannelInput) => WireChannelInput,
  self: Pubkey,
  { live, onLost }: WireSource,
  startSecs: number,
): Promise<WireOutcome> {
  // If this fails, a gap is only noticed later.
  if (!live) void noteStoredWraps([...wraps.values()].flat()).catch(() => {});
  const isOpen = ([{ channel }]: readonly [WireChannelInput, unknown]) => hasChannelListeners(channel.idHex);
  const candidates: Promise<NotifyCandidate[]>[] = [];
  const storing: Promise<boolean>[] = [];
  for (const [input, group] of [...wraps].toSorted((a, b) => Number(isOpen(b)) - Number(isOpen(a)))) {
    const held = await holdNewWraps(group);
    const overtaken = noteFirstHeard(group, startSecs).filter((wrap) => !held.wraps.includes(wrap));
    const rows = await openChatBatch(held.wraps, input.channel);
    const wrapIds = rows.map(({ wrapId }) => wrapId);
    storing.push(
      ingestChannelMessages(input.communityIdHex, rows).then((isStored) => {
        if (isStored) markPlaneWrapsSeen(wrapIds);
        else onLost?.();
        held.release();
        return isStored;
      }),
    );
    const known = overtaken.length > 0 ? await openChatBatch(overtaken, input.channel) : [];
    markWrapsRouted([...wrapIds, ...known.map(({ wrapId }) => wrapId)]);
    const findCandidates = async () => {
      await keysKnown(input.communityIdHex, rows);
      const present = presentOf(input);
      const found = channelCandidates([...known, ...rows], present, self, nowMs());
      const strangers = await strangersAmong([...known, ...rows], found, present.community);
      return found.filter(({ eventId }) => !strangers.has(eventId));
    };
    candidates.push(findCandidates());
  }
  // A live message is on the screen already, and the next one needn't wait for the store. After a time offline, only
  // what is stored counts as received.
  const incomplete = !live && (await Promise.all(storing)).includes(false);
  const finding = Promise.all(candidates).then((found) => found.flat());
  if (!live) return { candidates: await finding, incomplete };
  // Whether a message under an old key may notify is only known with the member lists. The next messages don't wait for
  // that.
  const found = await Promise.race([finding, sleep(SOON_MS).then(() => undefined)]);
  if (!found) finding.then(dispatchNotifyCandidates, () => {}); // A notification may be missing, but no message.
  return { candidates: found ?? [], incomplete };
}

/** The ids of messages by strangers under an old key, as people who were locked out can write them. */
async function strangersAmong(
  rows: readonly OpenedRumorRow[],
  candidates: readonly NotifyCandidate[],
  community: Community | undefined,
): Promise<ReadonlySet<string>> {
  const ids = new Set(candidates.map(({ eventId }) => eventId));
  const asked = rows.filter(({ rumorId }) => ids.has(rumorId));
  if (!community || !hasOldRows(community, [asked])) return new Set();
  const { standingOf } = await storedOldKeyRules(community);
  const isStranger = (row: OpenedRumorRow) => {
    const standing = row.channelIdHex && standingOf(row.channelIdHex)?.(row);
    return standing === 'late' || standing === 'doubtful';
  };
  return new Set(asked.filter(isStranger).map(({ rumorId }) => rumorId));
}
