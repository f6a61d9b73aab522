import { ChevronRight, SearchX } from 'lucide-react';
import { Suspense, useEffect, useEffectEvent, useRef, useState } from 'react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { OptionalPart } from '#src/shell/ui/parts/optional-part.tsx';
import { SettingsSearchContext, SettingsTitleContext } from '#src/shell/ui/settings/settings-contexts.ts';
import { SettingsIcon } from '#src/shell/ui/settings/settings-icon.tsx';
import type { SettingsPaneId } from '#src/shell/ui/settings/settings-targets.ts';
import { AwaitedPane } from './awaited-pane.tsx';
import type { SettingsCatalog } from './settings-catalog.tsx';
import { useSettingsSearch } from './use-settings-search.ts';

const NO_MATCH = messageDescriptor({
  id: 'settingsPage.noMatch',
  defaultMessage: 'No settings match “{query}”.',
});

export interface SettingsResultsProps extends Pick<SettingsCatalog, 'panes'> {
  readonly query: string;
  readonly onOpen: (pane: SettingsPaneId) => void;
}

/** All panes below each other. The search hides what doesn't match, and the rest can be changed here. */
export function SettingsResults({ panes, query, onOpen }: SettingsResultsProps) {
  const { formatMessage } = useAppIntl();
  const container = useRef<HTMLDivElement>(null);
  const count = useSettingsSearch(container, query);
  // Until all panes have loaded or failed, it is unknown whether nothing matches.
  const [settledCount, setSettledCount] = useState(0);
  const isWhole = settledCount >= panes.size;
  const settle = () => setSettledCount((before) => before + 1);
  return (
    <div ref={container} className="grid grid-cols-1 gap-10">
      {count === 0 && !isWhole && <AwaitedPane />}
      {count === 0 && isWhole && (
        <EmptyState icon={<SearchX />} className="animate-[ostrel-fade_200ms_100ms_backwards]">
          <span role="status">{formatMessage(NO_MATCH, { query: query.trim() })}</span>
        </EmptyState>
      )}
      <SettingsSearchContext value>
        {[...panes.values()].map(({ id, title, icon, tone, Content }) => (
          <div key={id} data-settings-group="" className="grid grid-cols-1 gap-3">
            <h2>
              <button
                type="button"
                className="btn btn-ghost cut -mx-2 h-11 w-fit justify-start px-2 text-base"
                onClick={() => onOpen(id)}
              >
                <SettingsIcon icon={icon} tone={tone} />
                {formatMessage(title)}
                <ChevronRight aria-hidden className="size-3.5 stroke-2 text-muted-foreground" />
              </button>
            </h2>
            <SettingsTitleContext value={formatMessage(title)}>
              <OptionalPart onFailure={settle}>
                <Suspense>
                  <div className="grid grid-cols-1 gap-7">
                    <Content />
                  </div>
                  <Drawn onDrawn={settle} />
                </Suspense>
              </OptionalPart>
            </SettingsTitleContext>
          </div>
        ))}
      </SettingsSearchContext>
    </div>
  );
}

/** Reports when the contents of the surrounding `Suspense` are rendered. */
function Drawn({ onDrawn }: { readonly onDrawn: () => void }) {
  const report = useEffectEvent(onDrawn);
  useEffect(() => report(), []);
  return null;
}
