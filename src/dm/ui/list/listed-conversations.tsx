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

/** They fill a screen, and are drawn with the list. */
const FIRST_ROWS = 12;
const NOTHING = new Map<string, never>();

/** What all rows of the list have in common. */
export interface SharedRowProps {
  readonly active: DmConversationKey | undefined;
  /** Nothing of theirs loads by itself. */
  readonly isMediaHeld: (key: DmConversationKey) => boolean;
  readonly scroller: RefObject<HTMLDivElement | null>;
  readonly onSelect: (key: DmConversationKey) => void;
  readonly onContextMenu: (event: MouseEvent, key: DmConversationKey) => void;
}

export interface ListedConversationsProps extends SharedRowProps {
  readonly rows: readonly ConversationListRow[];
  /** How many rows stand above these. */
  readonly offset?: number;
  /** Of old-style messages, by conversation. */
  readonly previews?: ReadonlyMap<string, string>;
  readonly query?: string;
  /** Messages in which that was found, by conversation. */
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
          // The emoji of strangers are pictures too.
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
