import { X } from 'lucide-react';
import { useContext, useState, type ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SettingsOverlayContext } from '#src/shell/routes/overlays.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useDmInboxSetup } from './use-dm-inbox-setup.ts';

const MESSAGES = messageDescriptorMap({
  body: { id: 'dmInboxNotice.body', defaultMessage: "People using other Nostr apps can't message you yet." },
  publish: { id: 'dmInboxNotice.publish', defaultMessage: 'Let them message me' },
  settingUp: { id: 'dmInboxNotice.settingUp', defaultMessage: 'Setting up…' },
  dismiss: { id: 'dmInboxNotice.dismiss', defaultMessage: 'Dismiss' },
  failed: { id: 'dmInboxNotice.failed', defaultMessage: "Couldn't set up your inbox" },
  tryAgain: { id: 'dmInboxNotice.tryAgain', defaultMessage: 'Please try again.' },
  published: { id: 'dmInboxNotice.published', defaultMessage: 'Other apps can message you now' },
  manage: { id: 'dmInboxNotice.manage', defaultMessage: 'Change in Settings' },
  publishedDetail: {
    id: 'dmInboxNotice.publishedDetail',
    defaultMessage: 'Your messaging inbox is published, so they deliver to {hosts}.',
  },
});

export interface DmInboxNoticeProps {
  /** Whether the user can hide the notice. Set it where the notice isn't the main content. */
  readonly isDismissible?: boolean;
  readonly className?: string;
}

/**
 * Offers to publish the account's relays for private messages, so that users of other apps can write to it. Then shows
 * these relays.
 */
export function DmInboxNotice({ className, isDismissible = false }: DmInboxNoticeProps): ReactNode {
  const { formatMessage } = useAppIntl();
  const setup = useDmInboxSetup();
  const settings = useContext(SettingsOverlayContext);
  const [published, setPublished] = useState<readonly string[]>([]);
  const isHidden = !setup.isMissing || (isDismissible && setup.isDismissed);
  if (published.length === 0 && isHidden) return null;
  const setUp = () =>
    setup.publish().then(setPublished, (error: unknown) => {
      toast({
        variant: 'destructive',
        title: formatMessage(MESSAGES.failed),
        description: (error instanceof Error && error.message) || formatMessage(MESSAGES.tryAgain),
      });
    });
  const isDone = published.length > 0;
  return (
    <section className={cn('relative grid justify-items-start gap-2 rounded-lg bg-wash p-3 pe-10 text-sm', className)}>
      {isDone ? (
        <div role="status" className="min-w-0">
          <p className="font-medium">{formatMessage(MESSAGES.published)}</p>
          <p className="wrap-anywhere text-muted-foreground">
            {formatMessage(MESSAGES.publishedDetail, {
              hosts: <span className="font-mono text-xs">{published.map(withoutScheme).join(', ')}</span>,
            })}
          </p>
          {isDismissible && (
            <Button size="small" className="mt-2" onClick={() => settings.show('app-relays')}>
              {formatMessage(MESSAGES.manage)}
            </Button>
          )}
        </div>
      ) : (
        <>
          <p>{formatMessage(MESSAGES.body)}</p>
          <Button size="small" busy={setup.isPublishing} onClick={() => void setUp()}>
            {formatMessage(setup.isPublishing ? MESSAGES.settingUp : MESSAGES.publish)}
          </Button>
        </>
      )}
      {(isDone || isDismissible) && (
        <IconButton
          label={formatMessage(MESSAGES.dismiss)}
          onClick={() => (isDone ? setPublished([]) : setup.dismiss())}
          className="absolute top-1 right-1 touch:size-11"
        >
          <X />
        </IconButton>
      )}
    </section>
  );
}

const withoutScheme = (url: string): string => url.replace(/^[a-z]+:\/\//i, '').replace(/\/+$/, '');
