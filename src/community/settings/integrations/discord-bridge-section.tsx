import { ExternalLink } from 'lucide-react';
import { bridgePortalUrl } from '#src/core/config/build-config.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buttonClass } from '#src/shell/ui/inputs/button.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'importFromDiscord.bridgeTitle', defaultMessage: 'Discord bridge' },
  description: {
    id: 'importFromDiscord.bridgeDescription',
    defaultMessage:
      'Mirror a channel to a Discord server, or import one into OSTREL. Set up and managed in the bridge portal with your Discord account.',
  },
  warning: {
    id: 'importFromDiscord.bridgeWarning',
    defaultMessage:
      "A bridged channel leaves end-to-end encryption: everything posted in it is readable in plaintext on Discord's servers. Unbridged channels are unaffected.",
  },
  openPortal: { id: 'importFromDiscord.openPortal', defaultMessage: 'Open bridge portal' },
});

/** A link to the bridge, if the deployment has one. */
export function DiscordBridgeSection({ canManage }: { readonly canManage: boolean }) {
  const { formatMessage } = useAppIntl();
  const portal = bridgePortalUrl();
  if (!portal || !canManage) return null;
  return (
    <section className="grid justify-items-start gap-2">
      <h3 className="caps text-xs text-muted-foreground">{formatMessage(MESSAGES.title)}</h3>
      <p>{formatMessage(MESSAGES.description)}</p>
      <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.warning)}</p>
      <a href={portal} target="_blank" rel="noopener noreferrer" className={buttonClass({ size: 'small' })}>
        {formatMessage(MESSAGES.openPortal)}
        <ExternalLink aria-hidden className="size-3.5" />
      </a>
    </section>
  );
}
