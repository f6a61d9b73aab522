'use no memo';

import { memo, type MouseEvent } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import type { ChannelUnread } from '#src/community/sync/view/unread/use-tavrine-unread.ts';
import { ColumnRow } from './column-row.tsx';

const MESSAGES = messageDescriptorMap({
  mentioned: { id: 'tavrinePage.channelRow.mentioned', defaultMessage: 'You were mentioned' },
});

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

function MentionBadge() {
  const { formatMessage } = useAppIntl();
  return (
    <span
      role="img"
      aria-label={formatMessage(MESSAGES.mentioned)}
      className="grid h-4.5 min-w-4.5 flex-none place-items-center rounded-full bg-primary text-2xs font-bold text-primary-foreground sidebar:group-data-collapsed/column:absolute sidebar:group-data-collapsed/column:top-0 sidebar:group-data-collapsed/column:right-0"
    >
      @
    </span>
  );
}
