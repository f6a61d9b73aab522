// The page of UI components, with screens that fill a whole window shown in small frames. Only part of development
// builds.
import { Hash, Rss } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { AccountExitScreen } from '#src/accounts/login/account-exit-screen.tsx';
import { PageLoadingFallback } from '#src/layout/main-layout.tsx';
import { SettingsOverlayFrame } from '#src/layout/settings-overlay-frame.tsx';
import { SwipeRailPane } from '#src/shell/gestures/swipe-rail-pane.tsx';
import { BootSplash } from '#src/shell/ui/status/boot-splash.tsx';
import type { ExitLog } from '#src/shell/ui/brand/exit-log.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ChannelSidebarView } from '#src/shell/ui/panes/channel-sidebar-view.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { DetailPage } from '#src/shell/ui/panes/detail-page.tsx';
import { ErrorScreen } from '#src/shell/ui/parts/error-boundary.tsx';
import KitPage, { KitSection } from '#src/shell/ui/kit-page.tsx';
import { NotFound } from '#src/shell/ui/status/not-found.tsx';
import { PaneResizeHandle } from '#src/shell/ui/panes/pane-resize-handle.tsx';
import { LandingScreen } from './landing-screen.tsx';

const FAILURE = new TypeError('The list of channels is no list');

export const KitWithPages = () => (
  <KitPage>
    <KitSection title="Whole windows">
      <Window title="Start">
        <BootSplash />
      </Window>
      <Window title="A page on its way">
        <PageLoadingFallback />
      </Window>
      <Window title="Signed out">
        <Landing />
      </Window>
      <Window title="Signed out, with an application form">
        <Landing applyAddress="https://apply.ostrel.example" />
      </Window>
      <Exits />
      <Window title="Failed">
        <ErrorScreen error={FAILURE} />
      </Window>
      <Window title="An address that leads nowhere">
        <NotFound />
      </Window>
      <Window title="A simple page">
        <DetailPage title="Changes in this version" icon={<Rss aria-hidden />}>
          <p>Threads open beside their channel, and the list of channels folds to its icons.</p>
        </DetailPage>
      </Window>
      <Overlay />
      <SwipingPanes />
    </KitSection>
  </KitPage>
);

interface WindowProps {
  readonly title: string;
  readonly className?: string;
  readonly children: ReactNode;
}

/** Elements that would cover the whole window only cover this frame. */
function Window({ title, className, children }: WindowProps) {
  return (
    <figure className={cn('w-full sm:w-[calc(50%-0.375rem)]', className)}>
      <figcaption className="mb-1 text-sm text-muted-foreground">{title}</figcaption>
      <div className="relative isolate flex h-136 overflow-hidden border border-line contain-[layout_paint] [&>main]:min-h-full">
        {children}
      </div>
    </figure>
  );
}

const Landing = ({ applyAddress = '' }: { readonly applyAddress?: string }) => (
  <div className="relative isolate flex w-full overflow-y-auto bg-background">
    <LandingScreen onJoin={() => {}} onApply={() => {}} applyAddress={applyAddress} />
  </div>
);

const STEPS = ['closing secure channel', 'purging local vault', 'signing off'];

/** Pressing the button completes the current step. */
function Exits() {
  const [done, setDone] = useState(1);
  const log: ExitLog['log'] = STEPS.slice(0, done + 1).map((text, at) =>
    at < done ? { id: text, text, status: 'OK', tone: 'ok' } : { id: text, text, status: '3/7' },
  );
  return (['logout', 'switch'] as const).map((kind) => (
    <Window key={kind} title={kind === 'logout' ? 'Logging out' : 'Switching accounts'}>
      <div className="relative flex-1">
        <AccountExitScreen kind={kind} seed={kind} log={log} />
      </div>
      <Button size="small" className="absolute right-3 bottom-3" onClick={() => setDone((done + 1) % 4)}>
        Next step
      </Button>
    </Window>
  ));
}

function Overlay() {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <Window title="What the settings lie in">
      <div className="m-auto">
        <Button onClick={() => setIsOpen(true)}>Open</Button>
      </div>
      {isOpen && (
        <SettingsOverlayFrame onClose={() => setIsOpen(false)}>
          <Button className="m-auto" onClick={() => setIsOpen(false)}>
            Close
          </Button>
        </SettingsOverlayFrame>
      )}
    </Window>
  );
}

/** On touch screens the page covers its list. Elsewhere they are side by side, and the panels can be resized. */
function SwipingPanes() {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <Window title="A page over its list, with panels" className="sm:w-full">
      <SwipeRailPane
        open={isOpen}
        onReveal={() => setIsOpen(true)}
        onClose={() => setIsOpen(false)}
        underlay={
          <ChannelSidebarView title="Rooftop" className="max-sidebar:w-full sm:max-sidebar:w-54">
            <button type="button" className="menu-row cut" onClick={() => setIsOpen(false)}>
              <Hash />
              antennas
            </button>
          </ChannelSidebarView>
        }
      >
        <div className="grid min-w-0 flex-1 place-content-center p-4 text-center">antennas</div>
        <Panel pane="thread" className="hidden w-(--thread-panel-w,23rem) thread:grid" />
        <Panel pane="member" className="hidden w-(--member-list-w,16.5rem) sidebar:grid" />
      </SwipeRailPane>
    </Window>
  );
}

const Panel = ({ pane, className }: { readonly pane: 'thread' | 'member'; readonly className: string }) => (
  <div className={cn('relative flex-none place-content-center border-l border-chrome-divider', className)}>
    <PaneResizeHandle pane={pane} />
    {pane}
  </div>
);
