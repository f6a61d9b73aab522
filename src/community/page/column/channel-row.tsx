'use no memo';

import { memo, type MouseEvent } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { ColumnRow } from '#src/shell/ui/panes/column-row.tsx';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { wayTo } from '#src/shell/ui/parts/lazy-part.tsx';
import { MentionBadge } from '#src/shell/ui/status/mention-badge.tsx';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { useChannelCall } from '#src/community/view/channel/channel-calls.ts';
import { channelNameIn } from '#src/community/sync/channels/local-name.ts';
import { usePageParts } from '#src/community/view/panes/page-parts.ts';
import type { ChannelUnread } from '#src/community/view/read-marks/use-tavrine-unread.ts';

export interface ChannelRowProps {
  readonly community: Community;
  readonly channel: CommunityChannel;
  /** Those of the community. */
  readonly members: readonly Pubkey[];
  readonly active: boolean;
  readonly muted: boolean;
  readonly unread: ChannelUnread | undefined;
  readonly onSelect: () => void;
  readonly onContextMenu: (event: MouseEvent, channel: CommunityChannel) => void;
}

export const ChannelRow = memo(function ChannelRow(props: ChannelRowProps) {
  const { active, channel, community, members, muted, onContextMenu, onSelect, unread } = props;
  const { locale } = useAppIntl();
  const { idHex, isPrivate, view } = channel;
  const { inCall, join } = useChannelCall(community, channel, members);
  const isOccupied = inCall.length > 0;
  const { belowRow: Below, rowMark: Mark, views } = usePageParts().channels;
  const OwnView = view && views[view];
  const row = (
    <ColumnRow
      {...(OwnView && wayTo(OwnView))}
      to={buildRoutePath({ kind: 'tavrine', communityId: community.idHex, channelId: idHex })}
      data-channel={idHex}
      icon={
        <ChannelGlyph
          isPrivate={isPrivate}
          view={view}
          occupied={isOccupied}
          className={isOccupied ? 'text-success' : ''}
        />
      }
      name={channelNameIn(channel, locale)}
      isCurrent={active}
      isUnread={unread !== undefined && !muted}
      isMuted={muted}
      mark={unread?.mention && <MentionBadge />}
      onSelect={() => {
        onSelect();
        if (view === 'voice') join();
      }}
      onContextMenu={(event) => onContextMenu(event, channel)}
    >
      {Mark && (
        <LaterPart>
          <Mark channel={channel} />
        </LaterPart>
      )}
    </ColumnRow>
  );
  return Below ? (
    <div className="group/row relative">
      {row}
      <LaterPart>
        <Below channel={channel} />
      </LaterPart>
    </div>
  ) : (
    row
  );
});
