import type { CSSProperties } from 'react';
import { type Liveness, useRelayLiveness } from '#src/core/relay/use-relay-liveness.ts';
import type { AppIntl } from '#src/i18n/app-intl.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '../cn.ts';

const MESSAGES = messageDescriptorMap({
  status: {
    id: 'relayLed.status',
    defaultMessage:
      '{state, select, checking {Checking {noun, select, relay {relay} other {server}}} up {{noun, select, relay {Relay} other {Server}} reachable} slow {{noun, select, relay {Relay} other {Server}} slow to answer} other {{noun, select, relay {Relay} other {Server}} unreachable}}',
  },
  statusLatency: { id: 'relayLed.statusLatency', defaultMessage: '{status} ({latency})' },
});

export const SLOW_RELAY_MS = 1_000;
const DOWN_BLINK_SECS = 1.9;
const PHASE_SECS = 0.29;

function relayLedState({ alive, ms = 0 }: Liveness): 'checking' | 'up' | 'slow' | 'down' {
  if (alive === undefined) return 'checking';
  if (!alive) return 'down';
  return ms >= SLOW_RELAY_MS ? 'slow' : 'up';
}

/** Relays that respond faster blink faster. */
const ledBlinkSeconds = (ms: number | undefined): number => (ms === undefined ? 2 : Math.min(4, 0.8 + ms / 625));

export interface RelayLedProps extends Liveness {
  /** Offsets the animation, so that several lights don't blink in sync. */
  readonly phase?: number | undefined;
  readonly noun?: 'relay' | 'server';
  /** For a legend, whose text already describes the state. */
  readonly decorative?: boolean;
}

export function RelayLed({ alive, ms, phase = 0, noun = 'relay', decorative }: RelayLedProps) {
  const intl = useAppIntl();
  const state = relayLedState({ alive, ms });
  const status = intl.formatMessage(MESSAGES.status, { state, noun });
  const text =
    alive && ms !== undefined
      ? intl.formatMessage(MESSAGES.statusLatency, { status, latency: formatLatency(intl, ms) })
      : status;
  const style = {
    animationDuration: `${state === 'down' ? DOWN_BLINK_SECS : ledBlinkSeconds(ms)}s`,
    animationDelay: `${phase * PHASE_SECS}s`,
  } satisfies CSSProperties;
  return (
    <span
      {...(decorative ? { 'aria-hidden': true } : { role: 'img', 'aria-label': text, 'data-tip': text })}
      data-state={state}
      className="led"
      style={state === 'checking' ? undefined : style}
    />
  );
}

export interface RelayLiveLedProps extends Pick<RelayLedProps, 'phase'> {
  readonly url: string;
}

export const RelayLiveLed = ({ url, phase }: RelayLiveLedProps) => (
  <RelayLed {...useRelayLiveness(url)} phase={phase} />
);

/** Renders nothing until a response time has been measured. */
export function LatencyText({ alive, ms }: Liveness) {
  const intl = useAppIntl();
  if (!alive || ms === undefined) return null;
  return <span className={cn('num flex-none', ms >= SLOW_RELAY_MS && 'text-warning')}>{formatLatency(intl, ms)}</span>;
}

const formatLatency = ({ formatNumber }: AppIntl, ms: number): string =>
  formatNumber(ms, { style: 'unit', unit: 'millisecond', unitDisplay: 'short' });
