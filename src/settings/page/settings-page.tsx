// All settings: a list of panes, one pane next to it or in its place, and a search in all of them.
import { ArrowLeft } from 'lucide-react';
import { Suspense, useEffect, useLayoutEffect, useRef, useState, type ReactNode, type RefObject } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useAndroidBack } from '#src/shell/gestures/back-stack.ts';
import { useBackOrHome } from '#src/shell/routes/navigation.ts';
import { useLocation } from '#src/shell/routes/router.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { usePageTitle } from '#src/shell/ui/panes/page-title.ts';
import { SettingsNavContext, SettingsTitleContext } from '#src/shell/ui/settings/settings-contexts.ts';
import {
  resolveSettingsTarget,
  type SettingsPaneId,
  type SettingsTarget,
} from '#src/shell/ui/settings/settings-targets.ts';
import { AwaitedPane } from './awaited-pane.tsx';
import { useSettingsCatalog, type SettingsPane } from './settings-catalog.tsx';
import { SettingsHeader } from './settings-header.tsx';
import { SettingsNav } from './settings-nav.tsx';
import { SettingsResults } from './settings-results.tsx';
import { useKeptFocus } from './use-kept-focus.ts';
import { usePopOnEscape } from './use-pop-on-escape.ts';

/** From this width on, the list and a pane are shown side by side. */
const SETTINGS_WIDE_MIN_PX = 860;

/** With an empty stack, the list is shown. */
interface SettingsPlace extends SettingsTarget {
  /** Determines the direction of the transition. */
  readonly cameBy?: 'push' | 'pop';
}

const LIST: SettingsPlace = { stack: [] };

export interface SettingsPageProps {
  /** A pane, or a section of one. Defaults to the fragment of the address. */
  readonly section?: string;
  /** Set if the settings are shown on top of another page. */
  readonly onClose?: () => void;
}

export function SettingsPage({ section, onClose }: SettingsPageProps) {
  const { formatMessage } = useAppIntl();
  const { hash } = useLocation();
  const leave = useBackOrHome();
  usePageTitle(formatMessage(COMMON_MESSAGES.settings));
  const { panes, groups } = useSettingsCatalog();
  const screen = useRef<HTMLDivElement>(null);
  const isWide = useIsWide(screen);
  const target = section ?? hash.slice(1);
  const [taken, setTaken] = useState(target);
  const [place, setPlace] = useState<SettingsPlace>(() => resolveSettingsTarget(target) ?? LIST);
  /** Undefined when the search is closed. */
  const [query, setQuery] = useState<string>();
  if (taken !== target) {
    setTaken(target);
    const next = resolveSettingsTarget(target);
    if (next) {
      setPlace(next);
      setQuery(undefined);
    }
  }

  const home = panes.has('profile') ? 'profile' : 'account';
  const visible = place.stack.filter((id) => panes.has(id));
  const stack: readonly SettingsPaneId[] = isWide && visible.length === 0 ? [home] : visible;
  const [current, parent] = stack.toReversed().map((id) => panes.get(id));
  const isSearching = Boolean(query?.trim());
  const canPop = stack.length > (isWide ? 1 : 0);
  const pops = canPop && query === undefined;

  const go = (pane: SettingsPaneId, cameBy?: 'push') => {
    setQuery(undefined);
    setPlace({ ...LIST, ...resolveSettingsTarget(pane), ...(cameBy && { cameBy }) });
  };
  const open = (pane: SettingsPaneId) => go(pane, 'push');
  const pop = () => {
    setPlace({ stack: stack.slice(0, -1), cameBy: 'pop' });
    return true;
  };

  usePopOnEscape(screen, canPop, pop);
  // Each pane on top of another one is a separate step for Back.
  useAndroidBack(pop, pops && stack.length > (isWide ? 2 : 1), 'overlay');
  useAndroidBack(pop, pops, 'overlay');
  useAndroidBack(
    () => {
      setQuery(undefined);
      return true;
    },
    query !== undefined,
    'overlay',
  );
  useKeptFocus(screen, current?.id);

  const alone = !isWide && !isSearching ? current : undefined;
  const Screen = onClose ? 'div' : 'main';
  return (
    <SettingsNavContext value={{ open, has: (pane) => panes.has(pane) }}>
      <Screen ref={screen} className="flex h-full min-w-0 flex-1 flex-col bg-background">
        <SettingsHeader
          pane={alone && formatMessage(alone.title)}
          onBack={pops ? pop : (onClose ?? leave)}
          // If the device is rotated during a search, the field must stay.
          canSearch={isWide || !current || query !== undefined}
          query={query}
          onQueryChange={setQuery}
          onNearSearch={() => panes.forEach(({ Content }) => Content.preload())}
          isNarrow={!isWide}
        />
        <div className="flex min-h-0 flex-1">
          <div
            hidden={!isWide && (isSearching || current !== undefined)}
            className={cn(
              'overflow-y-auto p-3 pb-[calc(0.75rem+env(safe-area-inset-bottom))]',
              isWide ? 'w-72 flex-none border-e border-chrome-divider bg-chrome' : 'min-w-0 flex-1',
              !isWide && place.cameBy === 'pop' && 'settings-turn settings-turn-back',
            )}
          >
            <SettingsNav
              {...{ groups, home }}
              compact={isWide}
              active={isWide && !isSearching ? stack[0] : undefined}
              onOpen={open}
            />
          </div>
          {isSearching ? (
            <Column key="search">
              <SettingsResults panes={panes} query={query ?? ''} onOpen={go} />
            </Column>
          ) : (
            current && (
              <Column key={current.id} cameBy={place.cameBy}>
                {isWide && <PaneHeading pane={current} parent={parent} onBack={pop} />}
                <SettingsTitleContext value={formatMessage(current.title)}>
                  <Suspense fallback={<AwaitedPane />}>
                    <div className="grid grid-cols-1 gap-7">
                      <current.Content />
                    </div>
                    {place.anchor && <ScrollTo anchor={place.anchor} />}
                  </Suspense>
                </SettingsTitleContext>
              </Column>
            )
          )}
        </div>
      </Screen>
    </SettingsNavContext>
  );
}

interface ColumnProps extends Pick<SettingsPlace, 'cameBy'> {
  readonly children: ReactNode;
}

/** A scrolling column of text width. */
const Column = ({ cameBy, children }: ColumnProps) => (
  <div
    data-settings-column=""
    tabIndex={-1}
    className="min-w-0 flex-1 overflow-y-auto px-4 pt-5 pb-[calc(3rem+env(safe-area-inset-bottom))] outline-none sm:px-6 sm:pt-6"
  >
    <div className={cn('mx-auto max-w-2xl', cameBy && 'settings-turn', cameBy === 'pop' && 'settings-turn-back')}>
      {children}
    </div>
  </div>
);

interface PaneHeadingProps {
  readonly pane: SettingsPane;
  readonly parent: SettingsPane | undefined;
  readonly onBack: () => void;
}

function PaneHeading({ pane, parent, onBack }: PaneHeadingProps) {
  const { formatMessage } = useAppIntl();
  return (
    <div className="mb-5">
      {parent && (
        <button
          type="button"
          className="-ms-1 mb-1 flex items-center gap-1 rounded-sm px-1 text-sm text-muted-foreground hover:text-foreground"
          onClick={onBack}
        >
          <ArrowLeft aria-hidden className="size-3.5 stroke-2" />
          {formatMessage(parent.title)}
        </button>
      )}
      <h2 className="text-xl font-semibold">{formatMessage(pane.title)}</h2>
    </div>
  );
}

/** Rendered next to the pane, so that the section exists when the effect runs. */
function ScrollTo({ anchor }: { readonly anchor: string }) {
  useEffect(() => {
    const frame = requestAnimationFrame(() => document.getElementById(`settings-${anchor}`)?.scrollIntoView());
    return () => cancelAnimationFrame(frame);
  }, [anchor]);
  return null;
}

function useIsWide(screen: RefObject<HTMLElement | null>): boolean {
  const [isWide, setIsWide] = useState(false);
  useLayoutEffect(() => {
    const element = screen.current;
    if (!element) return undefined;
    const measure = () => setIsWide(element.clientWidth >= SETTINGS_WIDE_MIN_PX);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [screen]);
  return isWide;
}
