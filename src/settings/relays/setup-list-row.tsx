import { ChevronDown } from 'lucide-react';
import type { ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { RelayLed, RelayLiveLed } from '#src/shell/ui/relays/relay-led.tsx';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { useMediaServerReachability } from './use-media-server-reachability.ts';

const MESSAGES = messageDescriptorMap({
  none: { id: 'setupListRow.none', defaultMessage: 'None' },
});

/** Removes the parts of an address that are the same for most relays. */
export const stripRelayScheme = (url: string): string => url.replace(/^[a-z][a-z\d+.-]*:\/\//i, '').replace(/\/+$/, '');

/** Rows within a row are closer together. */
export const INNER_ROWS = '[&>.settings-row]:min-h-12 [&>.settings-row]:py-1.5';

export interface SetupListRowProps {
  readonly label: string;
  /** The purpose of the list. */
  readonly detail: ReactNode;
  readonly urls: readonly string[];
  readonly kind?: 'relays' | 'media-servers';
  readonly isOpen: boolean;
  readonly onOpenChange: (isOpen: boolean) => void;
  readonly id?: string;
  /** Rows. */
  readonly children: ReactNode;
}

/** A single row for a whole list, which expands to edit it. */
export function SetupListRow({
  label,
  detail,
  urls,
  kind = 'relays',
  isOpen,
  onOpenChange,
  id,
  children,
}: SetupListRowProps) {
  const { formatMessage, formatNumber } = useAppIntl();
  const [first, ...others] = urls;
  const Led = kind === 'relays' ? RelayLiveLed : MediaServerLed;
  return (
    <div id={id} className="scroll-mt-6">
      <SettingsRow
        label={label}
        value={
          <span className="flex items-center justify-end gap-2 ps-1.5">
            {first && <Led url={first} />}
            <span className="truncate">{first ? stripRelayScheme(first) : formatMessage(MESSAGES.none)}</span>
            {others.length > 0 && (
              <span className="num flex-none">{formatNumber(others.length, { signDisplay: 'always' })}</span>
            )}
          </span>
        }
        expanded={isOpen}
        onClick={() => onOpenChange(!isOpen)}
      >
        <ChevronDown
          aria-hidden
          className={cn('size-3.5 stroke-2 text-muted-foreground transition-transform', isOpen && 'rotate-180')}
        />
      </SettingsRow>
      {isOpen && (
        <div className={cn('pb-2', INNER_ROWS)}>
          <p className="px-4 py-2 text-sm text-balance text-muted-foreground touch:pt-0">{detail}</p>
          {children}
        </div>
      )}
    </div>
  );
}

const MediaServerLed = ({ url }: { readonly url: string }) => (
  <RelayLed {...useMediaServerReachability(url)} noun="server" />
);
