import { chunksOf } from '#src/core/chunks-of.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { ChannelId, CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { giveWay } from '#src/core/relay/in-slices.ts';
import { appendTo } from '#src/chat/timeline/fold/append-to.ts';
import type { ChannelRules } from '#src/community/protocol/rules/channel-rules.ts';
import { assembleChatRows } from '#src/community/sync/rows/assemble-chat-rows.ts';
import { ANSWER_TAGS } from '#src/community/sync/rows/judge-old-rows.ts';
import type { ChatRowRules } from '#src/community/sync/rows/types.ts';
import { WRITTEN_KINDS } from '#src/community/sync/store/channel-kinds.ts';
import type { ChannelRumor } from '#src/community/sync/store/community-store.ts';
import { readStoredRows } from '../read-stored-rows.ts';
import { type ExportedRows, toExportMessages } from './to-export-messages.ts';

/** Larger batches would block the page. */
const MESSAGES_AT_ONCE = 100;
/** How much earlier than its message a reaction can be dated, because clocks differ. */
const DAY_SECS = 86_400;

interface ChannelToRead {
  readonly communityIdHex: CommunityId;
  readonly channelIdHex: ChannelId;
  readonly sinceMs: number;
  readonly rules: ChatRowRules;
  readonly channelRules: ChannelRules;
  readonly viewer: Pubkey | undefined;
}

/**
 * Returns all messages of a channel that this device has, oldest first, as its members see them. Reads backwards in
 * time: edits, reactions and the like are then known before their message, so few rows have to be kept in memory.
 * Browsers pause for garbage collection when memory fills up.
 */
export async function readChannel(
  { channelIdHex, channelRules, communityIdHex, rules, sinceMs, viewer }: ChannelToRead,
  signal: AbortSignal,
): Promise<ExportedRows> {
  const parts: ExportedRows[] = [];
  const waiting: ChannelRumor[] = [];
  /**
   * Replies to authors who aren't known as members, since a reply by a known member vouches for them. Only for old
   * keys.
   */
  const answersTo = new Map<string, ChannelRumor[]>();
  const byTarget = new Map<string, ChannelRumor[]>();
  const takeAbout = ({ rumorId }: ChannelRumor) => {
    const rows = byTarget.get(rumorId) ?? [];
    byTarget.delete(rumorId);
    return rows;
  };
  const finish = async (readDownTo: number) => {
    const count = waiting.findIndex(({ createdAt }) => createdAt <= readDownTo + DAY_SECS);
    const known = waiting.splice(0, count < 0 ? waiting.length : count).sort((a, b) => b.ms - a.ms);
    for (const rows of chunksOf(known, MESSAGES_AT_ONCE)) {
      await giveWay();
      signal.throwIfAborted();
      const sideEvents = rows.flatMap(takeAbout);
      // Reactions can have been removed.
      const all = [...rows, ...sideEvents, ...sideEvents.flatMap(takeAbout)];
      const answers = rows.flatMap(({ rumorId }) => answersTo.get(rumorId) ?? []);
      const folded = assembleChatRows(all, nowSeconds(), rules, { ...channelRules, self: viewer, answers });
      parts.push(toExportMessages({ ...folded, messages: folded.messages.filter(({ ms }) => ms >= sinceMs) }));
    }
  };

  const since = Math.max(0, Math.floor(sinceMs / 1000) - DAY_SECS);
  for await (const { readDownTo, rows } of readStoredRows(communityIdHex, channelIdHex, since, signal)) {
    for (const row of rows) {
      const isWritten = WRITTEN_KINDS.includes(row.kind);
      if (isWritten) waiting.push(row);
      else for (const [name, id] of row.tags) if (name === 'e' && id) appendTo(byTarget, id, row);
      if (!isWritten || channelRules.standing?.(row) !== 'counts') continue;
      for (const [name = '', id] of row.tags) if (ANSWER_TAGS.includes(name) && id) appendTo(answersTo, id, row);
    }
    await finish(readDownTo);
  }
  parts.reverse();
  return {
    messages: parts.flatMap(({ messages }) => messages),
    pending: parts.flatMap(({ pending }) => pending),
  };
}
