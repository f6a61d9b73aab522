// What the page is put together with. The folders of its features stand beside this one, so their panes come in from above.
import { createContext, useContext, type ReactNode } from 'react';
import type { TavrinePane } from '#src/shell/routes/panes.ts';
import type { TavrineRoute } from '#src/shell/routes/route-path.ts';
import type { LazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import type { CommunityChannel } from '#src/community/protocol/types.ts';

export interface ChannelViewProps {
  readonly route: TavrineRoute;
  /** Above the channel; a thread has its own. */
  readonly header: ReactNode;
}

export interface ChannelRowPartProps {
  readonly channel: CommunityChannel;
}

/** What features add to channels. */
export interface ChannelParts {
  /** What opens in place of a chat, by the kind of the channel. */
  readonly views: Partial<Readonly<Record<NonNullable<CommunityChannel['view']>, LazyPart<ChannelViewProps>>>>;
  /** In the header of the open channel, in this order. */
  readonly buttons: Readonly<Record<string, LazyPart<object>>>;
  /** At the end of each row in the column. */
  readonly rowMark?: LazyPart<ChannelRowPartProps>;
  /** Below each row. Buttons for the row stand here too and lie over it, since a link holds none. */
  readonly belowRow?: LazyPart<ChannelRowPartProps>;
}

export interface PageParts {
  /** Those that exist. A pane takes no properties: it reads `useCommunityPage`. */
  readonly panes: Partial<Readonly<Record<TavrinePane, LazyPart<object>>>>;
  readonly channels: ChannelParts;
  /** Places outside the community to which its column leads. */
  readonly places: { readonly notifications: boolean; readonly messages: boolean; readonly settings: boolean };
  /** Stands over the icon of private messages. */
  readonly messagesMark?: ReactNode;
  readonly notificationsMark?: ReactNode;
  /** At the end of the places outside. */
  readonly servers?: ReactNode;
}

export const PagePartsContext = createContext<PageParts>({
  panes: {},
  channels: { views: {}, buttons: {} },
  places: { notifications: false, messages: false, settings: false },
});

export const usePageParts = (): PageParts => useContext(PagePartsContext);
