import { Flag } from 'lucide-react';
import { useContext, useId, useState, type ReactNode } from 'react';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Checkbox } from '#src/shell/ui/inputs/checkbox.tsx';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { Textarea } from '#src/shell/ui/inputs/input.tsx';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#src/shell/ui/inputs/select.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useIsMounted } from '#src/shell/ui/use-is-mounted.ts';
import { STUCK, useRun } from '#src/shell/ui/use-run.ts';
import { useBlockMutation } from '#src/accounts/lists/mutes/use-block-mutations.ts';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { UserModerationContext } from '../moderation/user-moderation-context.ts';
import { REPORT_REASONS, type ReportReaders, type ReportReason, type ReportTarget } from './report.ts';
import { usePublicReport } from './use-public-report.ts';

const MESSAGES = messageDescriptorMap({
  titleNetwork: { id: 'reportDialog.titleNetwork', defaultMessage: 'Report to the Nostr network' },
  titleMessage: { id: 'reportDialog.titleMessage', defaultMessage: 'Report message' },
  titleUser: { id: 'reportDialog.titleUser', defaultMessage: 'Report {name}?' },
  titleUserPlain: { id: 'reportDialog.titleUserPlain', defaultMessage: 'Report {name}' },
  reason: { id: 'reportDialog.reason', defaultMessage: 'Reason' },
  chooseReason: { id: 'reportDialog.chooseReason', defaultMessage: 'Choose a reason' },
  details: { id: 'reportDialog.details', defaultMessage: 'Details' },
  detailsPlaceholder: { id: 'reportDialog.detailsPlaceholder', defaultMessage: 'Add details (optional)' },
  alsoRemove: { id: 'reportDialog.alsoRemove', defaultMessage: 'Also remove it from this device' },
  alsoBlock: { id: 'reportDialog.alsoBlock', defaultMessage: 'Also block {name}' },
  report: { id: 'reportDialog.report', defaultMessage: 'Report' },
  sending: { id: 'reportDialog.sending', defaultMessage: 'Sending' },
  sendFailed: { id: 'reportDialog.sendFailed', defaultMessage: "Couldn't send the report." },
  sent: { id: 'reportDialog.sent', defaultMessage: 'Report sent' },
  blockFailed: { id: 'reportDialog.blockFailed.title', defaultMessage: "Reported, but couldn't block" },
  blockFailedText: {
    id: 'reportDialog.blockFailed.description',
    defaultMessage: 'Failed to update your block list.',
  },
});

const MAX_COMMENT_LENGTH = 500;

export interface ReportDialogProps {
  readonly target: ReportTarget;
  /** Undefined if there is nothing to remove. */
  readonly onRemoveLocal?: (() => void) | undefined;
  readonly onClose: () => void;
}

/**
 * A dialog to report a person or message. It is open while mounted, and says who will read the report before it is
 * sent.
 */
export function ReportDialog(props: ReportDialogProps) {
  // Read on every render: the recipients, or their key, may change while the user is writing.
  const readers = useContext(UserModerationContext)?.reportTo;
  return readers !== 'nobody' && <OpenDialog {...props} readers={readers} />;
}

interface OpenDialogProps extends ReportDialogProps {
  /** Undefined if the report is public. */
  readonly readers: ReportReaders | undefined;
}

function OpenDialog({ onClose, onRemoveLocal, readers, target }: OpenDialogProps) {
  const { formatMessage } = useAppIntl();
  const { pubkey } = target;
  const name = useDisplayName(pubkey, useAuthor(pubkey).data?.metadata);
  const wasBlocked = useMuteList().mutedPubkeys.has(pubkey);
  const everybody = usePublicReport();
  const { audience, sendReport } = readers ?? everybody;
  const block = useBlockMutation();
  const [reason, setReason] = useState<ReportReason>();
  const [comment, setComment] = useState('');
  const [removes, setRemoves] = useState(true);
  const [blocks, setBlocks] = useState(true);
  const { error, isRunning: isSending, isStuck, run } = useRun(formatMessage(MESSAGES.sendFailed));
  const isHeld = isSending && !isStuck;
  const isOpen = useIsMounted();
  const commentId = useId();
  const reasonId = useId();

  const person = <UserName pubkey={pubkey} name={name} />;
  const isOfPerson = readers && !target.eventId;
  const title = formatMessage(readers ? MESSAGES.titleMessage : MESSAGES.titleNetwork);

  const send = async () => {
    if (!reason || isSending) return;
    const failure = await run(async () => {
      await sendReport({ target, reason, comment: comment.trim() });
      if (removes) onRemoveLocal?.();
      await blockOrToast();
    });
    // If the user has closed the dialog meanwhile, it may already show the next report.
    if (failure === undefined && isOpen()) onClose();
  };
  const blockOrToast = async () => {
    try {
      if (blocks && !wasBlocked) await block.mutateAsync(pubkey);
      toast({ title: formatMessage(MESSAGES.sent), description: audience });
    } catch (failure) {
      toast({
        variant: 'destructive',
        title: formatMessage(MESSAGES.blockFailed),
        description: (failure instanceof Error && failure.message) || formatMessage(MESSAGES.blockFailedText),
      });
    }
  };

  return (
    <Dialog open onOpenChange={(open) => !open && !isHeld && onClose()}>
      <ChromeDialogContent
        keepsTyped
        title={isOfPerson ? formatMessage(MESSAGES.titleUserPlain, { name }) : title}
        hideClose={isHeld}
      >
        <ChromeDialogHeader
          icon={<Flag />}
          tone="destructive"
          title={isOfPerson ? formatMessage(MESSAGES.titleUser, { name: person }) : title}
          description={audience}
        />
        <div className="grid grid-cols-1 gap-3">
          <div className="grid grid-cols-1 gap-1.5">
            <span id={reasonId} className="font-medium">
              {formatMessage(MESSAGES.reason)}
            </span>
            <Select value={reason ?? ''} onValueChange={(value) => setReason(value as ReportReason)}>
              <SelectTrigger aria-labelledby={reasonId} disabled={isSending}>
                <SelectValue placeholder={formatMessage(MESSAGES.chooseReason)} />
              </SelectTrigger>
              <SelectContent>
                {REPORT_REASONS.map(({ label, value }) => (
                  <SelectItem key={value} value={value}>
                    {label}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
          </div>
          <div className="grid grid-cols-1 gap-1.5">
            <label htmlFor={commentId} className="font-medium">
              {formatMessage(MESSAGES.details)}
            </label>
            <Textarea
              id={commentId}
              rows={3}
              value={comment}
              disabled={isSending}
              placeholder={formatMessage(MESSAGES.detailsPlaceholder)}
              onChange={(event) => setComment(event.target.value.slice(0, MAX_COMMENT_LENGTH))}
            />
          </div>
          {onRemoveLocal && (
            <Choice checked={removes} disabled={isSending} onChange={setRemoves}>
              {formatMessage(MESSAGES.alsoRemove)}
            </Choice>
          )}
          {!wasBlocked && (
            <Choice checked={blocks} disabled={isSending} onChange={setBlocks}>
              {formatMessage(MESSAGES.alsoBlock, { name: person })}
            </Choice>
          )}
          {isStuck && <p className="text-sm text-warning">{formatMessage(STUCK)}</p>}
          {error && <ErrorLine>{error}</ErrorLine>}
        </div>
        <ChromeDialogFooter>
          <Button variant="ghost" disabled={isHeld} onClick={onClose}>
            {formatMessage(isStuck ? COMMON_MESSAGES.close : COMMON_MESSAGES.cancel)}
          </Button>
          <Button variant="destructive" busy={isSending} disabled={!reason} onClick={() => void send()}>
            {formatMessage(isSending ? MESSAGES.sending : MESSAGES.report)}
          </Button>
        </ChromeDialogFooter>
      </ChromeDialogContent>
    </Dialog>
  );
}

interface ChoiceProps {
  readonly checked: boolean;
  readonly disabled: boolean;
  readonly onChange: (checked: boolean) => void;
  readonly children: ReactNode;
}

const Choice = ({ checked, children, disabled, onChange }: ChoiceProps) => (
  <label className="flex items-center gap-2 text-sm">
    <Checkbox {...{ checked, disabled }} onCheckedChange={(next) => onChange(next === true)} />
    <span className="min-w-0 truncate">{children}</span>
  </label>
);
