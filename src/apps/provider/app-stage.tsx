import { ChevronDown, ChevronUp, X } from 'lucide-react';
import { useState } from 'react';
import { createPortal } from 'react-dom';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { ActiveMiniApp } from '#src/chat/timeline/room/apps-context.ts';
import { leaveFocusToPage } from '#src/shell/ui/focus/focus-return.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { WebxdcApp } from '../frame/webxdc-app.tsx';
import { AppSync } from '../sync/app-sync.tsx';
import type { MiniAppSync } from '../types.ts';
import { WatchAlongPlayer } from '../watch/watch-along-player.tsx';
import { AppIcon, appName } from './app-icon.tsx';

const MESSAGES = messageDescriptorMap({
  minimize: { id: 'appsProvider.minimize', defaultMessage: 'Minimize app' },
  expand: { id: 'appsProvider.expand', defaultMessage: 'Expand app' },
  close: { id: 'appsProvider.close', defaultMessage: 'Close app' },
});

interface AppStageProps {
  readonly active: ActiveMiniApp;
  readonly places: readonly HTMLElement[];
  readonly onClose: () => void;
}

/**
 * The app's state is synchronised whichever page is open; the app itself is rendered while its conversation is on
 * screen.
 */
export function AppStage({ active, onClose, places }: AppStageProps) {
  const [isOpen, setOpen] = useState(true);
  // Starting the app again expands it.
  const [started, setStarted] = useState(active);
  if (started !== active) {
    setStarted(active);
    setOpen(true);
  }
  const panel = { active, isOpen, onClose, onToggle: () => setOpen(!isOpen) };
  return (
    <AppSync scope={active.scope} sessionId={active.sessionId}>
      {(sync) => places.map((place, at) => createPortal(<AppPanel {...panel} sync={sync} />, place, `${at}`))}
    </AppSync>
  );
}

interface AppPanelProps extends Pick<AppStageProps, 'active' | 'onClose'> {
  readonly sync: MiniAppSync;
  readonly isOpen: boolean;
  readonly onToggle: () => void;
}

function AppPanel({ active: { app, scope, sessionId }, isOpen, onClose, onToggle, sync }: AppPanelProps) {
  const { formatMessage } = useAppIntl();
  const name = appName(app);
  return (
    <section aria-label={name} className="border-b border-line bg-card">
      <header className="flex items-center gap-2 ps-3 pe-1">
        <span className="flex-none text-muted-foreground [&>.lucide]:size-4">
          <AppIcon app={app} />
        </span>
        <h2 className="caps min-w-0 flex-1 truncate">{name}</h2>
        <IconButton
          label={formatMessage(isOpen ? MESSAGES.minimize : MESSAGES.expand)}
          aria-expanded={isOpen}
          onClick={onToggle}
        >
          {isOpen ? <ChevronUp /> : <ChevronDown />}
        </IconButton>
        <IconButton
          label={formatMessage(MESSAGES.close)}
          onClick={({ currentTarget }) => {
            leaveFocusToPage(currentTarget);
            onClose();
          }}
        >
          <X />
        </IconButton>
      </header>
      {isOpen && (
        // Keeps the text box below on screen, even when a phone's keyboard is open.
        <div className="max-h-[min(80vh,var(--app-room))] overflow-y-auto [--app-room:calc(100dvh-12rem)]">
          {app.type === 'youtube' ? (
            <WatchAlongPlayer sync={sync} />
          ) : (
            <WebxdcApp
              scope={scope}
              sync={sync}
              url={app.url}
              sessionId={sessionId}
              name={app.name}
              encryption={app.encryption}
            />
          )}
        </div>
      )}
    </section>
  );
}
