import { FileClock } from 'lucide-react';
import { useId, useState } from 'react';
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Checkbox } from '#src/shell/ui/inputs/checkbox.tsx';
import { SegmentedChoice } from '#src/shell/ui/inputs/segmented-choice.tsx';
import { usePageTitle } from '#src/shell/ui/panes/page-title.ts';
import { WizardShell, WizardStep } from '#src/shell/ui/panes/wizard-shell.tsx';
import { Alert } from '#src/shell/ui/status/alert.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { ProgressStatusBar } from '#src/shell/ui/status/progress-status-bar.tsx';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import { toggled } from '#src/community/page/search/grammar/search-filters.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { withLocalName } from '#src/community/sync/channels/local-name.ts';
import { useCommunityChannels } from '#src/community/sync/control/use-community-channels.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { HistoryExportSection } from '../export/history-export-section.tsx';
import type { HistoryExportChoice } from '../export/types.ts';
import { hasRelayFailure } from './build-history-audit-report.ts';
import type { HistoryAuditProgress } from './run-history-audit.ts';
import { useHistoryAudit } from './use-history-audit.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'historyAuditView.title', defaultMessage: 'verify & export history' },
  intro: {
    id: 'historyAuditView.intro',
    defaultMessage:
      "Reads the control plane and every channel across all this community's relays, saves what it finds to your local store, and builds a self-contained export from those rumors.",
  },
  progressCount: { id: 'historyAuditView.progressCount', defaultMessage: '({done}/{total})' },
  control: { id: 'historyAuditView.phase.control', defaultMessage: 'Reading the control plane' },
  channelsPhase: { id: 'historyAuditView.phase.channels', defaultMessage: 'Reading channels' },
  relayFailure: {
    id: 'historyAuditView.relayFailure',
    defaultMessage: "Some relays didn't respond, so this copy may be missing recent history.",
  },
  runAgain: { id: 'historyAuditView.runAgain', defaultMessage: 'Run again' },
  timeRange: { id: 'historyAuditView.timeRange', defaultMessage: 'Time range' },
  embedImages: {
    id: 'historyAuditView.embedImages',
    defaultMessage: 'Embed images for offline viewing (larger export)',
  },
  channels: { id: 'historyAuditView.channels', defaultMessage: 'Channels ({selected}/{total})' },
  selectOne: { id: 'historyAuditView.selectOne', defaultMessage: 'Select at least one channel to export.' },
  runAudit: { id: 'historyAuditView.runAudit', defaultMessage: 'Run audit' },
});
const RANGE_LABELS = messageDescriptorMap({
  '1d': { id: 'historyAuditView.range.1d', defaultMessage: '1d' },
  '3d': { id: 'historyAuditView.range.3d', defaultMessage: '3d' },
  '7d': { id: 'historyAuditView.range.7d', defaultMessage: '7d' },
  '30d': { id: 'historyAuditView.range.30d', defaultMessage: '30d' },
  all: { id: 'historyAuditView.range.all', defaultMessage: 'All' },
});
type TimeRange = keyof typeof RANGE_LABELS;
const HOUR_MS = 3_600_000;
const HISTORY_TIME_RANGES: Readonly<Record<TimeRange, number | undefined>> = {
  '1d': 24,
  '3d': 72,
  '7d': 168,
  '30d': 720,
  all: undefined,
};

interface HistoryAuditViewProps {
  readonly community: Community;
  readonly onClose: () => void;
}

/** Reads everything the relays have of a community and exports it to a file. */
export function HistoryAuditView({ community, onClose }: HistoryAuditViewProps) {
  const { formatMessage, locale } = useAppIntl();
  const title = formatMessage(MESSAGES.title);
  usePageTitle(title);
  const { audit, cancel, run } = useHistoryAudit(community);
  const { data: control } = useControlState(community);
  const channels = useCommunityChannels(community).map((channel) => withLocalName(channel, locale));
  const [range, setRange] = useState<TimeRange>('all');
  const [embedsMedia, setEmbedsMedia] = useState(true);
  const [left, setLeft] = useState<readonly ChannelId[]>([]);
  const chosen = channels.filter(({ idHex }) => !left.includes(idHex));
  const start = () => {
    const hours = HISTORY_TIME_RANGES[range];
    const choice: HistoryExportChoice = {
      channels: chosen,
      embedsMedia,
      ...(hours !== undefined && { sinceMs: nowMs() - hours * HOUR_MS }),
    };
    void run(choice);
  };
  const isChoosing = audit.status === 'idle' || audit.status === 'failed';
  return (
    <WizardShell
      index={0}
      total={0}
      stepKey={isChoosing ? 'choosing' : audit.status}
      maxWidth="30rem"
      onClose={onClose}
    >
      <WizardStep
        glyph={<FileClock aria-hidden className="size-10 text-primary" />}
        title={title}
        description={
          <>
            <p className="font-medium text-foreground">{control?.metadata?.name || community.name}</p>
            {isChoosing && <p className="mt-2 text-sm">{formatMessage(MESSAGES.intro)}</p>}
          </>
        }
      >
        {audit.status === 'failed' && <Alert variant="destructive">{audit.error}</Alert>}
        {audit.status === 'running' && <AuditProgress {...audit.progress} onCancel={cancel} />}
        {audit.status === 'done' && (
          <>
            {hasRelayFailure(audit.report) && (
              <Alert className="grid justify-items-start gap-3">
                {formatMessage(MESSAGES.relayFailure)}
                <Button size="small" onClick={start}>
                  {formatMessage(MESSAGES.runAgain)}
                </Button>
              </Alert>
            )}
            <HistoryExportSection community={community} choice={audit.choice} onCancel={cancel} />
          </>
        )}
        {isChoosing && (
          <>
            <SegmentedChoice
              label={formatMessage(MESSAGES.timeRange)}
              className="justify-center"
              value={range}
              onChange={setRange}
              options={(Object.keys(HISTORY_TIME_RANGES) as TimeRange[]).map((value) => ({
                value,
                label: formatMessage(RANGE_LABELS[value]),
              }))}
            />
            <label className="flex items-center gap-2.5">
              <Checkbox checked={embedsMedia} onCheckedChange={(isOn) => setEmbedsMedia(isOn === true)} />
              {formatMessage(MESSAGES.embedImages)}
            </label>
            {channels.length > 1 && <ChannelChoice channels={channels} left={left} onChange={setLeft} />}
            <Button variant="primary" disabled={!control || chosen.length === 0} onClick={start}>
              {formatMessage(MESSAGES.runAudit)}
            </Button>
          </>
        )}
      </WizardStep>
    </WizardShell>
  );
}

interface AuditProgressProps extends HistoryAuditProgress {
  readonly onCancel: () => void;
}

function AuditProgress({ done, label, onCancel, phase, total }: AuditProgressProps) {
  const { formatMessage } = useAppIntl();
  const text = label ?? formatMessage(phase === 'control' ? MESSAGES.control : MESSAGES.channelsPhase);
  const isCounted = total > 1;
  return (
    <>
      <ProgressStatusBar
        label={isCounted ? `${text} ${formatMessage(MESSAGES.progressCount, { done, total })}` : text}
        {...(isCounted && { done, total })}
      />
      <Button variant="ghost" className="justify-self-center" onClick={onCancel}>
        {formatMessage(COMMON_MESSAGES.cancel)}
      </Button>
    </>
  );
}

interface ChannelChoiceProps {
  readonly channels: readonly CommunityChannel[];
  /** The channels excluded from the export. */
  readonly left: readonly ChannelId[];
  readonly onChange: (left: readonly ChannelId[]) => void;
}

function ChannelChoice({ channels, left, onChange }: ChannelChoiceProps) {
  const { formatMessage } = useAppIntl();
  const id = useId();
  const selected = channels.filter(({ idHex }) => !left.includes(idHex)).length;
  return (
    <>
      <details className="settings-panel px-3 py-2">
        <summary className="cursor-pointer font-medium touch:py-2">
          {formatMessage(MESSAGES.channels, { selected, total: channels.length })}
        </summary>
        <div className="mt-1 max-h-64 overflow-y-auto">
          {channels.map(({ idHex, isPrivate, name, view }) => (
            <label key={idHex} htmlFor={`${id}-${idHex}`} className="flex min-h-8 items-center gap-2.5 touch:min-h-11">
              <Checkbox
                id={`${id}-${idHex}`}
                checked={!left.includes(idHex)}
                onCheckedChange={() => onChange(toggled(left, idHex))}
              />
              <ChannelGlyph isPrivate={isPrivate} view={view} className="size-4 text-muted-foreground" />
              <span className="truncate">{name}</span>
            </label>
          ))}
        </div>
      </details>
      {selected === 0 && <ErrorLine>{formatMessage(MESSAGES.selectOne)}</ErrorLine>}
    </>
  );
}
