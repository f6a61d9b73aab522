import { MessageCircle } from 'lucide-react';
import { memo, type MouseEvent } from 'react';
import { useNotificationLevels } from '#src/accounts/lists/use-notification-levels.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { tagValues } from '#src/core/nostr/tags.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { ColumnRow } from '#src/shell/ui/panes/column-row.tsx';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { MentionBadge } from '#src/shell/ui/status/mention-badge.tsx';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import { useGroup } from '../data/use-group.ts';
import { VelkDmName } from './velk-dm-name.tsx';
import { velkChannelType } from '../model/velk-channels.ts';
import { useGroupParts } from '../parts.ts';
import type { RelayGroup } from '../types.ts';

const PRIVATE = { id: 'channelSidebar.private', defaultMessage: 'Private' };

export interface GroupRowProps {
  readonly group: RelayGroup;
  readonly isCurrent: boolean;
  readonly unread: { readonly mention: boolean } | undefined;
  /** Whether it is a direct conversation of a workspace, which is named after its members. */
  readonly isConversation?: boolean;
  readonly isArchived?: boolean;
  readonly onSelect: () => void;
  readonly onContextMenu: (event: MouseEvent, group: RelayGroup) => void;
}

/** The row of a channel in its server's column. */
export const GroupRow = memo(function GroupRow(props: GroupRowProps) {
  const { group, isArchived = false, isConversation = false, isCurrent, onContextMenu, onSelect, unread } = props;
  const { formatMessage } = useAppIntl();
  const { BelowRow, RowMark } = useGroupParts();
  const place = { relayUrl: group.relay, groupId: group.id, group };
  const isMuted = useNotificationLevels().channelLevel(group.relay, group.id) === 'nothing';
  const isForum = velkChannelType(group.event) === 'forum';
  const row = (
    <ColumnRow
      to={buildRoutePath({ kind: 'nip29', relayUrl: group.relay, groupId: group.id })}
      icon={
        isConversation ? (
          <MessageCircle aria-hidden />
        ) : (
          <ChannelGlyph isPrivate={group.isPrivate} view={isForum ? 'forum' : undefined} />
        )
      }
      name={isConversation ? <ConversationName group={group} /> : group.name}
      isCurrent={isCurrent}
      isUnread={unread !== undefined && !isMuted}
      isMuted={isMuted || isArchived}
      mark={unread?.mention && <MentionBadge />}
      onSelect={onSelect}
      onContextMenu={(event) => onContextMenu(event, group)}
    >
      {group.isPrivate && !isConversation && <span className="sr-only">{formatMessage(PRIVATE)}</span>}
      {RowMark && (
        <LaterPart>
          <RowMark {...place} />
        </LaterPart>
      )}
    </ColumnRow>
  );
  return BelowRow ? (
    <div className="group/row relative">
      {row}
      <LaterPart>
        <BelowRow {...place} />
      </LaterPart>
    </div>
  ) : (
    row
  );
});

function ConversationName({ group }: { readonly group: RelayGroup }) {
  const named = tagValues(group.event.tags, 'p');
  // Usually the metadata contains the members, which saves a request for each conversation.
  const { data } = useGroup(named.length > 0 ? undefined : group.relay, group.id);
  return (
    <VelkDmName members={named.length > 0 ? named : (data?.members ?? [])} selfPubkey={useCurrentUser().user?.pubkey} />
  );
}
