import { ConnectionState } from 'livekit-client';
import { useContext, useEffect, useState } from 'react';
import { every, steadyMs } from '#src/core/clock.ts';
import { formatDuration } from '#src/core/time-format.ts';
import { messageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { RejoiningContext } from '../context.ts';
import { useRoomState } from '../rooms/room-state.ts';

export const CONNECTING = messageDescriptor({ id: 'callStage.connecting', defaultMessage: 'Connecting…' });

const MESSAGES = messageDescriptorMap({
  reconnecting: { id: 'callStage.reconnecting', defaultMessage: 'Reconnecting…' },
  calling: { id: 'callStage.calling', defaultMessage: 'Calling…' },
});

const RECONNECTING: ReadonlySet<ConnectionState> = new Set([
  ConnectionState.Reconnecting,
  ConnectionState.SignalReconnecting,
]);

export interface CallStatusProps {
  /** Whether the other person hasn't joined yet. */
  readonly calling: boolean;
  /** By the monotonic clock, in milliseconds. */
  readonly since: number;
}

export function CallStatusText({ calling, since }: CallStatusProps) {
  const { formatMessage } = useAppIntl();
  const { connection } = useRoomState();
  const isRejoining = useContext(RejoiningContext);
  if (connection === ConnectionState.Connected) {
    return calling ? formatMessage(MESSAGES.calling) : <CallTimer since={since} />;
  }
  const isLost = isRejoining || RECONNECTING.has(connection);
  if (!isLost) return formatMessage(CONNECTING);
  return <span className="text-warning">{formatMessage(MESSAGES.reconnecting)}</span>;
}

function CallTimer({ since }: { readonly since: number }) {
  const [now, setNow] = useState(steadyMs);
  useEffect(() => every(1_000, () => setNow(steadyMs())), []);
  return <span className="num">{formatDuration((now - since) / 1000)}</span>;
}
