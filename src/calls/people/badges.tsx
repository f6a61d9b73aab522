// Small badges for the participants of a call.
import { MicOff, Radio, ShieldOff } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { useCall } from '../context.ts';
import type { VoiceTransportBadge } from '../signals/other-calls.ts';

const MESSAGES = messageDescriptorMap({
  live: { id: 'voicePresence.live', defaultMessage: 'LIVE' },
  watch: { id: 'voicePresence.watchStream', defaultMessage: 'Watch stream' },
  streaming: { id: 'voicePresence.streaming', defaultMessage: 'Streaming' },
  recording: { id: 'callRecorder.recording', defaultMessage: 'Recording' },
  refusing: { id: 'callRecorder.refusing', defaultMessage: 'Blocks recording' },
  sfu: {
    id: 'voicePresence.transport.sfu',
    defaultMessage: '{count, plural, one {# member} other {# members}} on the LiveKit server',
  },
  p2p: {
    id: 'voicePresence.transport.p2p',
    defaultMessage: '{count, plural, one {# member} other {# members}} peer to peer, as Zemlor calls',
  },
  muted: { id: 'voicePresence.muted', defaultMessage: 'Muted' },
});
const TRANSPORTS = messageDescriptorMap({
  other: {
    id: 'voicePresence.otherTransport',
    defaultMessage: "In the call peer to peer, which OSTREL can't join yet",
  },
  bridged: {
    id: 'voicePresence.bridgedTransport',
    defaultMessage: 'In the call peer to peer, heard here through a bridge',
  },
  both: {
    id: 'voicePresence.bothTransports',
    defaultMessage: 'In the call on the LiveKit server and peer to peer',
  },
  bridge: { id: 'voicePresence.bridge', defaultMessage: 'Bridging the peer-to-peer call into this one' },
});

interface SignProps {
  readonly label: string;
  readonly className?: string;
  readonly children: ReactNode;
}

/** An icon with an accessible name and a tooltip. */
export const Sign = ({ children, className, label }: SignProps) => (
  <span role="img" aria-label={label} data-tip={label} className={cn('inline-flex flex-none', className)}>
    {children}
  </span>
);

const LIVE = 'inline-flex flex-none items-center gap-1 rounded-sm bg-red-600 px-1 text-xs font-semibold text-white';

/** Shown for people who share a screen. */
export function LiveBadge({ onWatch }: { readonly onWatch?: (() => void) | undefined }) {
  const { formatMessage } = useAppIntl();
  const content = (
    <>
      <Radio aria-hidden className="size-3 stroke-2" />
      <span aria-hidden>{formatMessage(MESSAGES.live)}</span>
    </>
  );
  if (!onWatch) {
    return (
      <span role="img" aria-label={formatMessage(MESSAGES.streaming)} className={LIVE}>
        {content}
      </span>
    );
  }
  const label = formatMessage(MESSAGES.watch);
  return (
    <button
      type="button"
      aria-label={label}
      data-tip={label}
      className={cn(LIVE, 'hover:bg-red-700')}
      onClick={(event) => {
        event.stopPropagation();
        onWatch();
      }}
    >
      {content}
    </button>
  );
}

export function WatchStreamBadge({ pubkey }: { readonly pubkey: Pubkey }) {
  const { watchStream } = useCall();
  return <LiveBadge onWatch={() => watchStream(pubkey)} />;
}

export interface RecordingBadgesProps {
  readonly recording: boolean;
  readonly refusing: boolean;
}

export function RecordingBadges({ recording, refusing }: RecordingBadgesProps) {
  const { formatMessage } = useAppIntl();
  return (
    <>
      {recording && (
        <Sign label={formatMessage(MESSAGES.recording)}>
          <span className="size-2 animate-pulse rounded-full bg-destructive" />
        </Sign>
      )}
      {refusing && (
        <Sign label={formatMessage(MESSAGES.refusing)} className="text-muted-foreground">
          <ShieldOff className="size-3.5" />
        </Sign>
      )}
    </>
  );
}

export function MutedBadge() {
  return (
    <Sign label={useAppIntl().formatMessage(MESSAGES.muted)} className="text-muted-foreground">
      <MicOff className="size-3.5" />
    </Sign>
  );
}

export function TransportBadge({ transport }: { readonly transport: VoiceTransportBadge }) {
  const label = useAppIntl().formatMessage(TRANSPORTS[transport]);
  return (
    <Sign label={label} className={transport === 'other' ? 'text-muted-foreground' : 'text-success'}>
      <HiveIcon className="size-3.5" />
    </Sign>
  );
}

export interface VoiceTransportCountsProps {
  /** The number of participants via the media server and via peer-to-peer connections. */
  readonly sfu: number;
  readonly p2p: number;
}

export function VoiceTransportCounts({ p2p, sfu }: VoiceTransportCountsProps) {
  const { formatMessage } = useAppIntl();
  return (
    <>
      {sfu > 0 && (
        <Sign
          label={formatMessage(MESSAGES.sfu, { count: sfu })}
          className="items-center gap-0.5 text-xs text-warning in-aria-[current=page]:text-inherit"
        >
          <HubIcon className="size-3.5" />
          {sfu}
        </Sign>
      )}
      {p2p > 0 && (
        <Sign
          label={formatMessage(MESSAGES.p2p, { count: p2p })}
          className="items-center gap-0.5 text-xs text-success in-aria-[current=page]:text-inherit"
        >
          <HiveIcon className="size-3.5" />
          {p2p}
        </Sign>
      )}
    </>
  );
}

const ICON = { 'aria-hidden': true, viewBox: '0 0 24 24', fill: 'none', stroke: 'currentColor' } as const;

/** A hub: everyone is connected to one server. */
const HubIcon = (props: ComponentProps<'svg'>) => (
  <svg {...ICON} strokeWidth={2.25} strokeLinecap="square" {...props}>
    <path strokeLinejoin="round" d="M12 3.5 19.4 7.75v8.5L12 20.5l-7.4-4.25v-8.5Z" />
    <path d="m4.6 7.75-2.4-1.4M19.4 7.75l2.4-1.4" />
    <circle cx="12" cy="12" r="2.25" fill="currentColor" stroke="none" />
  </svg>
);

/** A mesh: everyone is connected to everyone else. */
const HiveIcon = (props: ComponentProps<'svg'>) => (
  <svg {...ICON} strokeWidth={1.75} strokeLinejoin="round" {...props}>
    {[
      [12, 6.75],
      [7, 15.5],
      [17, 15.5],
    ].map(([x = 0, y = 0]) => (
      <g key={x} transform={`translate(${x} ${y})`}>
        <path d="M0-5 4.33-2.5v5L0 5l-4.33-2.5v-5Z" />
        <circle r="1.25" fill="currentColor" stroke="none" />
      </g>
    ))}
  </svg>
);
