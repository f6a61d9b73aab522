import { Download } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useBlossomServers, useMediaProxyPolicy } from '#src/core/media/use-media-policy.ts';
import { reasonOr } from '#src/core/reason-of.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { downloadLocationText } from '#src/media/device/save-to-device.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Alert } from '#src/shell/ui/status/alert.tsx';
import { ProgressStatusBar } from '#src/shell/ui/status/progress-status-bar.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useRun } from '#src/shell/ui/use-run.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useCommunityDissolved } from '#src/community/sync/control/use-community-dissolved.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { downloadHistoryExport, type HistoryExportFile } from './history-export-file.ts';
import { type HistoryExportProgress, type HistoryExportState, startHistoryExport } from './start-history-export.ts';
import type { HistoryExportChoice } from './types.ts';

const MESSAGES = messageDescriptorMap({
  channels: { id: 'historyAuditView.phase.channels', defaultMessage: 'Reading channels' },
  profiles: { id: 'historyAuditView.phase.profiles', defaultMessage: 'Resolving members' },
  assets: { id: 'historyAuditView.phase.assets', defaultMessage: 'Embedding media' },
  writing: { id: 'historyExportSection.writing', defaultMessage: 'Writing the file' },
  progress: { id: 'historyAuditView.progressCount', defaultMessage: '({done}/{total})' },
  ready: {
    id: 'historyAuditView.ready',
    defaultMessage:
      '{channels, plural, one {# channel} other {# channels}}, {messages, plural, one {# message} other {# messages}} ready to export',
  },
  download: { id: 'historyAuditView.downloadHtml', defaultMessage: 'Download HTML' },
  hint: {
    id: 'historyAuditView.exportHint',
    defaultMessage:
      'Opens as a self-contained mini-OSTREL with Chat, Text, and JSON views. Offline, with images embedded.',
  },
  failed: { id: 'historyExportSection.failed', defaultMessage: 'The file could not be made.' },
  saveFailed: { id: 'historyExportSection.saveFailed', defaultMessage: 'The file could not be saved.' },
  saved: { id: 'historyExportSection.saved', defaultMessage: 'History saved' },
});

export interface HistoryExportSectionProps {
  readonly community: Community;
  /** A new object starts a new file. */
  readonly choice: HistoryExportChoice;
  /** Called when the user cancels. */
  readonly onCancel: () => void;
}

/**
 * Exports the stored messages of these channels to a file and offers it for download. Mount it after the relays have
 * been read; unmounting aborts the export.
 */
export function HistoryExportSection({ choice, community, onCancel }: HistoryExportSectionProps) {
  const { formatMessage } = useAppIntl();
  const [state, retry] = useHistoryExport(community, choice);
  if (state?.status === 'ready') return <ReadyFile file={state.file} />;
  if (state?.status === 'failed') {
    return (
      <Alert variant="destructive" className="flex flex-wrap items-center justify-between gap-3">
        {reasonOr(state.error, formatMessage(MESSAGES.failed))}
        <Button size="small" onClick={retry}>
          {formatMessage(COMMON_MESSAGES.retry)}
        </Button>
      </Alert>
    );
  }
  return <RunningExport progress={state?.progress} onCancel={onCancel} />;
}

/** The state of the export, and a function to restart it. */
function useHistoryExport(community: Community, choice: HistoryExportChoice) {
  const { nostr } = useNostr();
  const viewer = useCurrentUser().user?.pubkey;
  const { data: control } = useControlState(community, false);
  const { data: dissolvedAtMs } = useCommunityDissolved(community, false);
  const media = { servers: useBlossomServers(), mediaPolicy: useMediaProxyPolicy() };
  const [tries, setTries] = useState(0);
  const [latest, setLatest] = useState<{ readonly run: readonly unknown[]; readonly state: HistoryExportState }>();
  // An Effect Event, because later changes must not restart the export.
  const start = useEffectEvent(() => {
    if (!control) return undefined;
    const sources = { community, state: control, dissolvedAtMs: dissolvedAtMs ?? undefined, viewer, nostr, media };
    return startHistoryExport({ ...choice, ...sources }, (state) => setLatest({ run: [choice, tries], state }));
  });
  const isReady = control !== undefined;
  useEffect(() => start(), [choice, tries, isReady]);
  const isOfThisRun = latest?.run[0] === choice && latest.run[1] === tries;
  return [isOfThisRun ? latest.state : undefined, () => setTries(tries + 1)] as const;
}

function RunningExport({
  onCancel,
  progress,
}: {
  readonly progress: HistoryExportProgress | undefined;
  readonly onCancel: () => void;
}) {
  const { formatMessage } = useAppIntl();
  const { channelName, done = 0, phase = 'channels', total = 0 } = progress ?? {};
  const label = channelName ? `#${channelName}` : formatMessage(MESSAGES[phase]);
  const counted = total > 1;
  return (
    <div className="grid justify-items-center gap-4">
      <ProgressStatusBar
        label={counted ? `${label} ${formatMessage(MESSAGES.progress, { done, total })}` : label}
        {...(counted && { done, total })}
        className="w-full"
      />
      <Button onClick={onCancel}>{formatMessage(COMMON_MESSAGES.cancel)}</Button>
    </div>
  );
}

function ReadyFile({ file }: { readonly file: HistoryExportFile }) {
  const { formatMessage } = useAppIntl();
  const { error, isRunning, run } = useRun(formatMessage(MESSAGES.saveFailed));
  const { channelCount: channels, messageCount: messages } = file;
  const save = async () => {
    const location = await downloadHistoryExport(file);
    toast({ title: formatMessage(MESSAGES.saved), description: downloadLocationText(location), variant: 'success' });
  };
  return (
    <div className="grid justify-items-center gap-3 text-center">
      <p role="status">{formatMessage(MESSAGES.ready, { channels, messages })}</p>
      {error && <Alert variant="destructive">{error}</Alert>}
      <Button
        variant="primary"
        icon={<Download aria-hidden className="size-4" />}
        busy={isRunning}
        onClick={() => void run(save)}
      >
        {formatMessage(MESSAGES.download)}
      </Button>
      <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.hint)}</p>
    </div>
  );
}
