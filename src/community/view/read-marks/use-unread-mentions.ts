import { useMemo, useState } from 'react';
import { useReadState } from '#src/accounts/read-marks/read-state-context.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { tavrineChannelReadKey } from '#src/core/names/room-keys.ts';
import { StableResults } from '#src/core/stable-results.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { CHANNEL_MESSAGE_KINDS } from '#src/community/sync/store/channel-kinds.ts';
import type { ChannelRumor } from '#src/community/sync/store/community-store.ts';
import { rowsByChannel } from '#src/community/sync/store/rows-by-channel.ts';
import type { CommunityMessageRules } from '../community-message-rules.ts';
import { PER_CHANNEL } from './use-community-recent-rumors.ts';
import { useMentionRows } from './use-mention-rows.ts';

type RumorsByChannel = ReadonlyMap<ChannelId, readonly ChannelRumor[]>;

/**
 * The unread messages that mention the account, from channels with more unread messages than `latest` contains. Other
 * channels aren't searched.
 */
export function useUnreadMentions(
  community: Community | undefined,
  latest: RumorsByChannel,
  rules: CommunityMessageRules,
): RumorsByChannel {
  const { readState } = useReadState();
  const readUntil = (id: ChannelId) => readState[tavrineChannelReadKey(id)] ?? 0;
  const unread = [...latest].flatMap(([id, rumors]) => (isAllUnread(rumors, readUntil(id)) ? [id] : []));
  // Stays the same array while other messages are being read.
  const [lists] = useState(() => new StableResults((_, ids: readonly ChannelId[]) => ids));
  const channelIds = lists.get('', unread);
  const searched = channelIds.length > 0 ? community : undefined;
  const { counts, rows } = useMentionRows({ community: searched, channelIds, rules, readUntil });
  return useMemo(() => rowsByChannel(rows.filter(counts)), [rows, counts]);
}

/** Some of the latest messages may have been left out, because they have expired or don't count. */
const MANY = PER_CHANNEL / 2;

function isAllUnread(latest: readonly ChannelRumor[], readUntil: number): boolean {
  if (latest.length < MANY) return false;
  const isMessage = ({ kind }: ChannelRumor) => CHANNEL_MESSAGE_KINDS.includes(kind);
  const hasRead = latest.some((row) => row.createdAt <= readUntil && isMessage(row));
  return !hasRead && latest.filter(isMessage).length >= MANY;
}
