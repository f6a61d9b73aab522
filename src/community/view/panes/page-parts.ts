// What the page is put together with. The folders of its features stand beside this one, so their panes come in from above.
import { createContext, useContext, type ReactNode } from 'react';
import type { TavrinePane } from '#src/shell/routes/panes.ts';
import type { LazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

export interface PageParts {
  /** Those that exist. A pane takes no properties: it reads `useCommunityPage`. */
  readonly panes: Partial<Readonly<Record<TavrinePane, LazyPart<object>>>>;
  /** In place of a pane that doesn't exist yet. */
  readonly missingPane: ReactNode;
  /** Places outside the community to which its column leads. */
  readonly places: { readonly notifications: boolean; readonly messages: boolean; readonly settings: boolean };
  /** Stands over the icon of private messages. */
  readonly messagesMark?: ReactNode;
  readonly notificationsMark?: ReactNode;
}

export const PagePartsContext = createContext<PageParts>({
  panes: {},
  missingPane: null,
  places: { notifications: false, messages: false, settings: false },
});

export const usePageParts = (): PageParts => useContext(PagePartsContext);
