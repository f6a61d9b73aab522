import { useDrawableSrc } from '#src/core/media/use-opened-picture.ts';
import { useRelayInfo } from '#src/core/relay/use-relay-info.ts';
import { useIsFlooding, useRelayLiveness } from '#src/core/relay/use-relay-liveness.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { sanitizeMediaUrl } from '#src/core/urls/sanitize-url.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Pill } from '../status/pill.tsx';
import { SiteLabel } from '../settings/site-label.tsx';
import { LatencyText, RelayLed } from './relay-led.tsx';

const MESSAGES = messageDescriptorMap({
  search: { id: 'relayListEditor.supportsSearch', defaultMessage: 'Supports search (NIP-50)' },
  auth: { id: 'relayListEditor.supportsAuth', defaultMessage: 'Supports auth (NIP-42)' },
  flooding: { id: 'relayListEditor.flooding', defaultMessage: 'Paused: it sends more than pages can handle' },
});
const ABILITIES = [
  { nip: 50, name: 'search' },
  { nip: 42, name: 'auth' },
] as const;

export interface RelayRowIdentityProps {
  readonly url: string;
  readonly phase?: number;
}

/** A relay in a list: its name, icon, connection state and features. */
export function RelayRowIdentity({ url, phase }: RelayRowIdentityProps) {
  const { formatMessage } = useAppIntl();
  const { data: info } = useRelayInfo(url);
  const liveness = useRelayLiveness(url);
  const isFlooding = useIsFlooding(url);
  const host = parseUrl(url)?.host || url.replace(/^wss?:\/\//i, '');
  const icon = useDrawableSrc(sanitizeMediaUrl(info?.icon));
  return (
    <>
      <SiteLabel
        host={info?.name?.trim() || host}
        icon={icon && <img src={icon} alt="" className="size-full object-cover" />}
      >
        <RelayLed {...liveness} phase={phase} />
        <span className="truncate font-mono">{host}</span>
        {isFlooding ? (
          <span className="text-warning">{formatMessage(MESSAGES.flooding)}</span>
        ) : (
          <LatencyText {...liveness} />
        )}
      </SiteLabel>
      <span className="ms-auto flex flex-none gap-1 max-sm:hidden">
        {ABILITIES.filter(({ nip }) => info?.supported_nips?.includes(nip)).map(({ name }) => (
          <Pill key={name} data-tip={formatMessage(MESSAGES[name])}>
            {name}
          </Pill>
        ))}
      </span>
    </>
  );
}
