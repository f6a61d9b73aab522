import { isUserBlocked } from '#src/core/blocklist/blocklist.ts';
import { redactEvent } from '#src/core/blocklist/redact-event.ts';
import { isClockMeasured, nowSeconds } from '#src/core/clock.ts';
import { getActivePubkey } from '#src/core/config/active-account.ts';
import type { CommunityId, EventId } from '#src/core/contracts/ids.ts';
import { groupBy } from '#src/core/group-by.ts';
import { channelScope, communityMentionsScope } from '#src/core/names/wire-scopes.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { CHANNEL_EDIT_KIND, PLANE_RUMOR_KINDS } from '#src/community/protocol/kinds.ts';
import { mentionsEveryone } from '#src/community/protocol/rules/everyone-mentions.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { keysKnown } from '../keys/keys-known.ts';
import { getOutboxEntry, removeOutboxEntry, settleOutboxEntries } from '../outbox/channel-outbox.ts';
import { CHANNEL_MESSAGE_KINDS, REDACTION_KEEP_TAGS, WRITTEN_KINDS } from './channel-kinds.ts';
import { toUnsignedEvent } from './community-store.ts';
import { noteFirstSeen } from './first-seen.ts';
import { handOutRows } from './live-rows.ts';
import { rowsByChannel } from './rows-by-channel.ts';
import { storeRumors } from './store-rumors.ts';

export interface IngestOptions {
  /** Set to false if the caller announces the change itself. */
  readonly ring?: boolean;
  /** Whether the rows were created on this device and are still being sent to the relays. */
  readonly local?: boolean;
}

/**
 * Stores what was opened of a community's channels. Open channels show it immediately, then it is stored and announced.
 * Resolves to whether it was stored, and never rejects. Rows that weren't stored have to be read again.
 */
export async function ingestChannelMessages(
  communityIdHex: CommunityId,
  rows: readonly OpenedRumorRow[],
  options: IngestOptions = {},
): Promise<boolean> {
  // Only messages under old keys wait for the member lists.
  const byKey = [...groupBy(rows, ({ epoch }) => epoch).values()];
  const stored = await Promise.all(byKey.map((group) => ingestOfOneKey(communityIdHex, group, options)));
  return !stored.includes(false);
}

async function ingestOfOneKey(
  communityIdHex: CommunityId,
  rows: readonly OpenedRumorRow[],
  { ring = true, local = false }: IngestOptions,
): Promise<boolean> {
  // A message that came back from a relay needn't be sent any more.
  if (!local) settleOutboxEntries(rows.map(({ rumorId }) => rumorId));
  for (const { author, kind, tags } of rows) {
    const deleted = kind === DELETION_KIND ? getOutboxEntry(tagValue(tags, 'e') as EventId) : undefined;
    // Deleted by another device of its author. This device wouldn't find the message on the relays, and would send it
    // again.
    if (deleted?.viewer === author) removeOutboxEntry(deleted.rumorId);
  }
  const keys = local ? undefined : keysKnown(communityIdHex, rows);
  if (keys) await keys;
  // With a wrong clock, they may not have expired yet. Until it is right, they are stored but not displayed.
  const isGone = ({ tags }: OpenedRumorRow) => isClockMeasured() && isExpired(tags, nowSeconds());
  const kept = rows.filter((row) => !PLANE_RUMOR_KINDS.has(row.kind) && !isGone(row)).flatMap(withoutBlocked);
  if (kept.length === 0) return true;
  noteFirstSeen(communityIdHex, kept);
  const release = handOutRows(kept);
  const stored = await storeRumors(communityIdHex, kept);
  release();
  // Also announced if it couldn't be written, because the store returns such rows too.
  if (ring) announceWireScopes(Array.from(rowsByChannel(kept).keys(), channelScope));
  if (kept.some(mayChangeMentions)) announceWireScopes([communityMentionsScope(communityIdHex)]);
  return stored;
}

/** Whether the row may mention the account, or correct a message that does. */
function mayChangeMentions({ content, kind, tags }: OpenedRumorRow): boolean {
  if (!WRITTEN_KINDS.includes(kind)) return kind === DELETION_KIND || kind === CHANNEL_EDIT_KIND;
  const isNamed = tags.some(([name, value]) => name === 'role' || (name === 'p' && value === getActivePubkey()));
  return isNamed || mentionsEveryone(content);
}

/** Reduces messages by blocked people to placeholders. */
function withoutBlocked(row: OpenedRumorRow): OpenedRumorRow[] {
  if (!isUserBlocked(row.author)) return [row];
  if (!CHANNEL_MESSAGE_KINDS.includes(row.kind)) return [];
  const { content, tags } = redactEvent(toUnsignedEvent(row), REDACTION_KEEP_TAGS);
  return [{ ...row, content, tags }];
}
