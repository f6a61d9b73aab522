// The state of an open community page, shared with its panes in all folders.
import { createContext, useContext } from 'react';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { TavrinePane } from '#src/shell/routes/panes.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { ActivePause } from '#src/community/protocol/fold/pause-signal.ts';
import type { Community, CommunityChannel, ControlState } from '#src/community/protocol/types.ts';

/** "channel" is the conversation of the current channel. */
type PageView = TavrinePane | 'channel';

/** The rights of the signed-in member. All `false` until the community's roles are known. */
export interface PageRights {
  readonly manageRoles: boolean;
  readonly manageMetadata: boolean;
  readonly manageChannels: boolean;
  readonly createInvite: boolean;
  readonly kick: boolean;
  readonly ban: boolean;
  /** Applies to the current channel. */
  readonly manageMessagesHere: boolean;
  /** Whether the community and the member's status allow writing in general. */
  readonly write: boolean;
  /** Whether the member may write in the current channel. `true` until that is known. */
  readonly post: boolean;
}

export interface CommunityPage {
  readonly communityId: string;
  readonly me: Pubkey | undefined;
  readonly owner: Pubkey | undefined;
  readonly community: Community | undefined;
  /** Empty until known. */
  readonly name: string;
  readonly control: ControlState | undefined;
  /** The channels that the member may see, in display order. */
  readonly channels: readonly CommunityChannel[];
  readonly channel: CommunityChannel | undefined;
  readonly view: PageView;
  readonly isDissolved: boolean;
  /** Whether the member was left out when the community changed its keys. */
  readonly isExcluded: boolean;
  /** Whether the member joined with an invite that had outdated keys. */
  readonly isStranded: boolean;
  /** End of the member's time-out, in unix seconds. */
  readonly timedOutUntil: number | undefined;
  readonly pause: ActivePause | undefined;
  readonly can: PageRights;
  /** The same array while its content is unchanged. */
  readonly members: readonly Pubkey[];
  readonly openChannel: (channelId: ChannelId) => void;
  readonly openPane: (pane: TavrinePane) => void;
  /** Opens the message in its channel, and in its thread if it belongs to one. */
  readonly openMessage: (channelId: ChannelId, message: TimelineMessage) => void;
}

export const CommunityPageContext = createContext<CommunityPage | undefined>(undefined);

export function useCommunityPage(): CommunityPage {
  const page = useContext(CommunityPageContext);
  if (!page) throw new Error('useCommunityPage must be used within the page of a community');
  return page;
}

/** Whether the community and the member's status allow writing, regardless of the channel. */
export const mayWriteAtAll = (
  page: Pick<CommunityPage, 'me' | 'isDissolved' | 'isExcluded' | 'isStranded' | 'timedOutUntil'>,
): boolean =>
  page.me !== undefined &&
  !(page.isDissolved || page.isExcluded || page.isStranded) &&
  page.timedOutUntil === undefined;
