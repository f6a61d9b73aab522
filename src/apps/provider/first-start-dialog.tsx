import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { MiniApp } from '#src/chat/timeline/room/apps-context.ts';
import { ConfirmDialog } from '#src/shell/ui/overlays/confirm-dialog.tsx';
import { AppIcon, appName } from './app-icon.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'appsProvider.firstStart', defaultMessage: 'Start {name}?' },
  description: {
    id: 'appsProvider.firstStartSeen',
    defaultMessage: 'While an app runs here, everybody in this conversation can see:',
  },
  name: { id: 'appsProvider.seenName', defaultMessage: 'your name' },
  playing: { id: 'appsProvider.seenPlaying', defaultMessage: 'that you use the app, and what you do in it' },
  address: {
    id: 'appsProvider.seenAddress',
    defaultMessage: 'your network address, if the app sends data straight from device to device',
  },
  once: { id: 'appsProvider.firstStartOnce', defaultMessage: "You won't be asked again in this conversation." },
  start: { id: 'appsProvider.start', defaultMessage: 'Start' },
});

interface FirstStartDialogProps {
  readonly app: MiniApp;
  readonly onCancel: () => void;
  readonly onAgree: () => void;
}

/** Shown once per conversation. */
export function FirstStartDialog({ app, onAgree, onCancel }: FirstStartDialogProps) {
  const { formatMessage } = useAppIntl();
  return (
    <ConfirmDialog
      title={formatMessage(MESSAGES.title, { name: appName(app) })}
      description={formatMessage(MESSAGES.description)}
      icon={<AppIcon app={app} />}
      confirmLabel={formatMessage(MESSAGES.start)}
      onCancel={onCancel}
      onConfirm={onAgree}
    >
      <ul className="list-disc ps-5">
        {[MESSAGES.name, MESSAGES.playing, MESSAGES.address].map((message) => (
          <li key={message.id}>{formatMessage(message)}</li>
        ))}
      </ul>
      <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.once)}</p>
    </ConfirmDialog>
  );
}
