// What the open page of a community tells its panes, wherever their folders stand. A new pane needs nothing else of it.
import { createContext, useContext } from 'react';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { TavrinePane } from '#src/shell/routes/panes.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { ActivePause } from '#src/community/protocol/fold/pause-signal.ts';
import type { Community, CommunityChannel, ControlState } from '#src/community/protocol/types.ts';

/** "channel" is the conversation of the current channel. */
type PageView = TavrinePane | 'channel';

/** What the signed-in member may do. Nobody may do anything until the community's roles are known. */
export interface PageRights {
  readonly manageRoles: boolean;
  readonly manageMetadata: boolean;
  readonly manageChannels: boolean;
  readonly createInvite: boolean;
  readonly kick: boolean;
  readonly ban: boolean;
  /** In the current channel. */
  readonly manageMessagesHere: boolean;
  /** Nothing about the community or the member's standing in it forbids writing. */
  readonly write: boolean;
  /** The current channel lets the member write; also while that isn't known yet. */
  readonly post: boolean;
}

export interface CommunityPage {
  readonly communityId: string;
  readonly me: Pubkey | undefined;
  readonly owner: Pubkey | undefined;
  readonly community: Community | undefined;
  /** Empty while it isn't known. */
  readonly name: string;
  readonly control: ControlState | undefined;
  /** Those that the member may see, in display order. */
  readonly channels: readonly CommunityChannel[];
  readonly channel: CommunityChannel | undefined;
  readonly view: PageView;
  readonly isDissolved: boolean;
  /** The community has changed its keys without this member. */
  readonly isExcluded: boolean;
  /** It had changed its keys before this member came in, and the member's invite did not know. */
  readonly isStranded: boolean;
  /** Until when the member may only read, in unix seconds. */
  readonly timedOutUntil: number | undefined;
  readonly pause: ActivePause | undefined;
  readonly can: PageRights;
  /** The same array while nobody comes or goes. */
  readonly members: readonly Pubkey[];
  readonly openChannel: (channelId: ChannelId) => void;
  readonly openPane: (pane: TavrinePane) => void;
  /** In its channel, and in its thread if it stands in one. */
  readonly openMessage: (channelId: ChannelId, message: TimelineMessage) => void;
}

export const CommunityPageContext = createContext<CommunityPage | undefined>(undefined);

export function useCommunityPage(): CommunityPage {
  const page = useContext(CommunityPageContext);
  if (!page) throw new Error('useCommunityPage must be used within the page of a community');
  return page;
}

/** Nothing about the community or the member's standing in it forbids writing, whichever channel is open. */
export const mayWriteAtAll = (
  page: Pick<CommunityPage, 'me' | 'isDissolved' | 'isExcluded' | 'isStranded' | 'timedOutUntil'>,
): boolean =>
  page.me !== undefined &&
  !(page.isDissolved || page.isExcluded || page.isStranded) &&
  page.timedOutUntil === undefined;
