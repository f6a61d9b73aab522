import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Tooltip, TooltipContent, TooltipTrigger } from '#src/shell/ui/overlays/tooltip.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { useCallFeatures } from '../context.ts';
import { RecordingBadges } from '../people/badges.tsx';
import { YOU_REFUSE } from './messages.ts';
import { useCallRecorder } from './recorder-context.ts';
import { useElapsedClock } from './use-elapsed-clock.ts';

const MESSAGES = messageDescriptorMap({
  rec: { id: 'callRecorder.rec', defaultMessage: 'REC' },
  label: {
    id: 'callRecorder.indicatorLabel',
    defaultMessage: '{count, plural, one {# person is recording this call} other {# people are recording this call}}',
  },
});

/** Shown with the call while anyone is recording it. */
export function RecordingIndicator({ className }: { readonly className?: string | undefined }) {
  const { formatMessage } = useAppIntl();
  const { recording: signals } = useCallFeatures();
  const { available, openDialog, startedAtMs } = useCallRecorder();
  const elapsed = useElapsedClock(startedAtMs);
  if (!signals || signals.recorders.size === 0) return null;
  const label = formatMessage(MESSAGES.label, { count: signals.recorders.size });
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <button
          type="button"
          aria-label={label}
          className={cn(
            'cut inline-flex flex-none items-center gap-1.5 bg-wash-2 px-2 py-0.5 text-xs font-semibold',
            className,
          )}
          onClick={available ? openDialog : undefined}
        >
          <span aria-hidden className="size-2 animate-pulse rounded-full bg-destructive" />
          {formatMessage(MESSAGES.rec)}
          {startedAtMs !== undefined && <span className="num">{elapsed}</span>}
        </button>
      </TooltipTrigger>
      <TooltipContent>
        <p className="font-semibold">{label}</p>
        {[...signals.recorders].map((pubkey) => (
          <p key={pubkey}>
            <UserName pubkey={pubkey} />
          </p>
        ))}
        {signals.noRecord && <p>{formatMessage(YOU_REFUSE)}</p>}
      </TooltipContent>
    </Tooltip>
  );
}

/** Shows whether a person is recording or objects to being recorded. */
export function ParticipantRecordingBadge({ pubkey }: { readonly pubkey: Pubkey }) {
  const { recording: signals } = useCallFeatures();
  if (!signals) return null;
  return <RecordingBadges recording={signals.recorders.has(pubkey)} refusing={signals.refusing.has(pubkey)} />;
}
