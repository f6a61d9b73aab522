// The parts that `layout` provides for a community's page: panes and features in other folders.
import { createContext, useContext, type ReactNode } from 'react';
import type { ChannelKind } from '#src/core/contracts/channel-kinds.ts';
import type { TavrinePane } from '#src/shell/routes/panes.ts';
import type { TavrineRoute } from '#src/shell/routes/route-path.ts';
import type { LazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import type { CommunityChannel } from '#src/community/protocol/types.ts';

export interface ChannelViewProps {
  readonly route: TavrineRoute;
  /** Shown above the channel. Threads have their own header. */
  readonly header: ReactNode;
}

export interface ChannelRowPartProps {
  readonly channel: CommunityChannel;
}

/** `undefined`: channels of this kind show a chat. */
export type ChannelViews = Readonly<Record<ChannelKind, LazyPart<ChannelViewProps> | undefined>>;

/** The parts that features add to channels. */
export interface ChannelParts {
  /** Components that replace the chat, by kind of channel. */
  readonly views: Partial<ChannelViews>;
  /** Buttons in the header of the open channel, in this order. */
  readonly buttons: Readonly<Record<string, LazyPart<object>>>;
  /** Shown at the end of each row in the channel list. */
  readonly rowMark?: LazyPart<ChannelRowPartProps>;
  /** Shown below each row. Also contains buttons that are positioned over the row, because links can't contain any. */
  readonly belowRow?: LazyPart<ChannelRowPartProps>;
}

export interface PageParts {
  /** The available panes. They take no props: they use `useCommunityPage`. */
  readonly panes: Partial<Readonly<Record<TavrinePane, LazyPart<object>>>>;
  readonly channels: ChannelParts;
  /** The places outside the community to which its channel column links. */
  readonly places: { readonly notifications: boolean; readonly messages: boolean; readonly settings: boolean };
  /** A badge on the icon of private messages. */
  readonly messagesMark?: ReactNode;
  readonly notificationsMark?: ReactNode;
  /** Shown after the links to places outside the community. */
  readonly servers?: ReactNode;
}

export const PagePartsContext = createContext<PageParts>({
  panes: {},
  channels: { views: {}, buttons: {} },
  places: { notifications: false, messages: false, settings: false },
});

export const usePageParts = (): PageParts => useContext(PagePartsContext);
