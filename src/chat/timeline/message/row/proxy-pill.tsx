'use no memo';

import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { PopoverButton } from '#src/shell/ui/overlays/popover-on-demand.tsx';
import { isDiscordHost } from '../bridge-label.ts';
import type { BridgedLabel } from '../types.ts';
import { tintOf } from './name-look.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'proxyPill.bridgedFromTitle', defaultMessage: 'Bridged from {label}' },
  bridgedFrom: { id: 'proxyPill.bridgedFrom', defaultMessage: 'Bridged from {source}' },
});

const DISCORD_TINT = '#5865f2';

export interface ProxyPillProps {
  readonly proxy: Pick<BridgedLabel, 'label' | 'url' | 'host'> | undefined;
}

/** Names the external service where a message was written, and links to it. */
export function ProxyPill({ proxy }: ProxyPillProps) {
  const { formatMessage } = useAppIntl();
  if (!proxy) return null;
  const { label, url, host } = proxy;
  const isDiscord = isDiscordHost(host);
  const title = formatMessage(MESSAGES.title, { label });
  const source = url ? (
    <a href={url} target="_blank" rel="noopener noreferrer" className="underline underline-offset-2">
      {label}
    </a>
  ) : (
    label
  );
  return (
    <PopoverButton
      aria-label={title}
      data-tip={title}
      className={cn(
        'pill max-w-40 self-center',
        isDiscord && 'tinted bg-[color-mix(in_srgb,var(--tint)_15%,transparent)]',
      )}
      style={tintOf(isDiscord ? DISCORD_TINT : undefined)}
      card={{
        'aria-label': title,
        className: 'max-w-72 px-3 py-2 wrap-anywhere',
        children: formatMessage(MESSAGES.bridgedFrom, { source }),
      }}
    >
      <span className="truncate">{label}</span>
    </PopoverButton>
  );
}
