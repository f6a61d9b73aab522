'use no memo';

import { memo, type MouseEvent } from 'react';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import type { ChannelUnread } from '#src/community/view/unread/use-tavrine-unread.ts';
import { ColumnRow } from './column-row.tsx';
import { MentionBadge } from '#src/community/view/column/mention-badge.tsx';

export interface ChannelRowProps {
  readonly communityId: string;
  readonly channel: CommunityChannel;
  readonly active: boolean;
  readonly muted: boolean;
  readonly unread: ChannelUnread | undefined;
  readonly onSelect: () => void;
  readonly onContextMenu: (event: MouseEvent, channel: CommunityChannel) => void;
}

export const ChannelRow = memo(function ChannelRow(props: ChannelRowProps) {
  const { active, channel, communityId, muted, onContextMenu, onSelect, unread } = props;
  const { idHex, isPrivate, name, view } = channel;
  return (
    <ColumnRow
      to={buildRoutePath({ kind: 'tavrine', communityId, channelId: idHex })}
      data-channel={idHex}
      icon={<ChannelGlyph isPrivate={isPrivate} view={view} />}
      name={name}
      isCurrent={active}
      isUnread={unread !== undefined && !muted}
      isMuted={muted}
      mark={unread?.mention && <MentionBadge />}
      onSelect={onSelect}
      onContextMenu={(event) => onContextMenu(event, channel)}
    />
  );
});
