import type { MouseEvent, RefObject } from 'react';
import { useSetting } from '#src/core/config/use-setting.ts';
import { dmReadKey } from '#src/core/names/room-keys.ts';
import { DeferredRow } from '#src/shell/ui/parts/deferred-row.tsx';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useReadState } from '#src/accounts/read-marks/read-state-context.ts';
import { useDmCall } from '../../calls/dm-call-context.ts';
import type { DmSearchHit } from '../../side/use-dm-search.ts';
import type { DmConversationKey } from '../../types.ts';
import { StrangersMedia } from '../people/strangers-media.tsx';
import type { ConversationListRow } from './assemble-rows.ts';
import { ConversationRow, ROW_PX } from './conversation-row.tsx';

/** These fill a screen and render immediately. */
const FIRST_ROWS = 12;
const NOTHING = new Map<string, never>();

/** Props that all rows of the list share. */
export interface SharedRowProps {
  readonly active: DmConversationKey | undefined;
  /** Whether media of the conversation must not load automatically. */
  readonly isMediaHeld: (key: DmConversationKey) => boolean;
  readonly scroller: RefObject<HTMLDivElement | null>;
  readonly onSelect: (key: DmConversationKey) => void;
  readonly onContextMenu: (event: MouseEvent, key: DmConversationKey) => void;
}

export interface ListedConversationsProps extends SharedRowProps {
  readonly rows: readonly ConversationListRow[];
  /** The number of rows above these. */
  readonly offset?: number;
  /** The texts of old-style messages, by conversation. */
  readonly previews?: ReadonlyMap<string, string>;
  readonly query?: string;
  /** The messages that match the search, by conversation. */
  readonly matches?: ReadonlyMap<string, Pick<DmSearchHit, 'id' | 'text'>>;
}

export function ListedConversations(props: ListedConversationsProps) {
  const { active, matches = NOTHING, offset = 0, previews = NOTHING, query = '', rows, scroller } = props;
  const self = useCurrentUser().user?.pubkey;
  const showsPreviews = useSetting('showDmPreviews');
  const { talkingWith } = useDmCall();
  const { getLastRead } = useReadState();
  const isUnread = ({ key, latest }: ConversationListRow) =>
    key !== active && latest !== undefined && latest.pubkey !== self && latest.created_at > getLastRead(dmReadKey(key));
  return rows.map((row, at) => (
    <StrangersMedia key={row.key} isStranger={props.isMediaHeld(row.key)}>
      <DeferredRow active={offset + at >= FIRST_ROWS && !query.trim()} minHeight={ROW_PX} rootRef={scroller}>
        <ConversationRow
          conversation={row.key}
          hasPreview={showsPreviews && row.latest !== undefined}
          text={row.plaintext ?? previews.get(row.key)}
          // Custom emoji are images too, so those of strangers aren't loaded.
          tags={props.isMediaHeld(row.key) ? undefined : row.latest?.tags}
          query={query}
          messageMatch={matches.get(row.key)?.text}
          matchId={matches.get(row.key)?.id}
          isUnread={isUnread(row)}
          isInCall={row.key === (talkingWith as string | undefined)}
          isActive={row.key === active}
          onSelect={props.onSelect}
          onContextMenu={props.onContextMenu}
        />
      </DeferredRow>
    </StrangersMedia>
  ));
}
