import { Activity } from 'lucide-react';
import { LocalVideoTrack, RemoteVideoTrack, type Track } from 'livekit-client';
import { Fragment } from 'react';
import type { HevcScreenShareStatus } from '#src/core/desktop/types.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { shareAudioStateLabel } from './capture/own-audio-texts.ts';
import { ChromeDialogContent, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { type DiagnosticRow, nativeRows, receiverRows, senderRows } from './diagnostic-rows.ts';
import { readReceiverStats, readSenderStats } from './share-stats.ts';
import { useEachSecond } from './use-each-second.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'screenShareDiagnosticsDialog.title', defaultMessage: 'Stream details' },
  heading: { id: 'screenShareDiagnosticsDialog.heading', defaultMessage: 'stream details' },
  descriptionSending: {
    id: 'screenShareDiagnosticsDialog.descriptionSending',
    defaultMessage:
      '{hasName, select, yes {What this client is capturing and sending for {name}.} other {What this client is capturing and sending.}} Values update once per second.',
  },
  descriptionReceiving: {
    id: 'screenShareDiagnosticsDialog.descriptionReceiving',
    defaultMessage:
      '{hasName, select, yes {What this client is receiving and decoding for {name}.} other {What this client is receiving and decoding.}} Values update once per second.',
  },
});
const ALWAYS = messageDescriptorMap({
  direction: { id: 'screenShareDiagnosticsDialog.label.direction', defaultMessage: 'Direction' },
  sending: { id: 'screenShareDiagnosticsDialog.sending', defaultMessage: 'Sending' },
  receiving: { id: 'screenShareDiagnosticsDialog.receiving', defaultMessage: 'Receiving' },
  mediaSecurity: { id: 'screenShareDiagnosticsDialog.label.mediaSecurity', defaultMessage: 'Media security' },
  e2ee: { id: 'screenShareDiagnosticsDialog.e2ee', defaultMessage: 'End-to-end encrypted' },
  transportEncrypted: {
    id: 'screenShareDiagnosticsDialog.transportEncrypted',
    defaultMessage: 'Transport encrypted',
  },
});

export interface ScreenShareDiagnosticsDialogProps {
  readonly open: boolean;
  /** The video track of the share, either sent or received. */
  readonly track: Track | undefined;
  readonly audioTrack?: Track | undefined;
  readonly encrypted: boolean;
  readonly participantName?: string | undefined;
  readonly nativeHevcStatus?: HevcScreenShareStatus | undefined;
  readonly onOpenChange: (isOpen: boolean) => void;
}

export function ScreenShareDiagnosticsDialog({ open, onOpenChange, ...share }: ScreenShareDiagnosticsDialogProps) {
  const { formatMessage } = useAppIntl();
  const { participantName: name } = share;
  const values = { hasName: name ? 'yes' : 'no', name };
  const description = isSending(share) ? MESSAGES.descriptionSending : MESSAGES.descriptionReceiving;
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <ChromeDialogContent title={formatMessage(MESSAGES.title)}>
        <ChromeDialogHeader
          icon={<Activity />}
          title={formatMessage(MESSAGES.heading)}
          description={formatMessage(description, values)}
        />
        <Details {...share} />
      </ChromeDialogContent>
    </Dialog>
  );
}

type DetailsProps = Omit<ScreenShareDiagnosticsDialogProps, 'open' | 'onOpenChange'>;

const isSending = ({ track, nativeHevcStatus }: DetailsProps): boolean =>
  nativeHevcStatus?.active === true || track instanceof LocalVideoTrack;

function Details(share: DetailsProps) {
  const intl = useAppIntl();
  const { formatMessage } = intl;
  const rows = useShareRows(share);
  const direction = isSending(share) ? ALWAYS.sending : ALWAYS.receiving;
  const security = share.encrypted ? ALWAYS.e2ee : ALWAYS.transportEncrypted;
  const always: readonly DiagnosticRow[] = [
    [ALWAYS.direction, formatMessage(direction)],
    [ALWAYS.mediaSecurity, formatMessage(security)],
  ];
  return (
    <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-1.5 text-sm">
      {[...always, ...rows].map(([label, value]) => (
        <Fragment key={label.id}>
          <dt className="text-muted-foreground">{formatMessage(label)}</dt>
          <dd className="num min-w-0 text-end wrap-anywhere">{value}</dd>
        </Fragment>
      ))}
    </dl>
  );
}

/** Reads the media client's objects here, because they are mutable and must not be read while rendering. */
function useShareRows({ track, audioTrack, nativeHevcStatus }: DetailsProps): readonly DiagnosticRow[] {
  const intl = useAppIntl();
  const isNative = nativeHevcStatus?.active === true;
  const failed = 'failed to read screen-share diagnostics';
  const sent = useEachSecond(
    !isNative && track instanceof LocalVideoTrack,
    async () => {
      const stats = track instanceof LocalVideoTrack ? await readSenderStats(track) : {};
      return { stats, audio: shareAudioStateLabel(audioTrack?.mediaStreamTrack) };
    },
    failed,
  );
  const received = useEachSecond(
    !isNative && track instanceof RemoteVideoTrack,
    async () => (track instanceof RemoteVideoTrack ? readReceiverStats(track) : undefined),
    failed,
  );
  if (isNative) return nativeRows(intl, nativeHevcStatus);
  if (track instanceof LocalVideoTrack) return senderRows(intl, sent?.stats ?? {}, sent?.audio);
  return receiverRows(intl, received ?? {});
}
