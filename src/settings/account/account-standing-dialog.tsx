// No central service could ban an account, so everyone has the best standing.
import { Check } from 'lucide-react';
import { useRef } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { BrandAnimationStyles } from '#src/shell/ui/brand/brand-animation-styles.tsx';
import { SarvikCrest } from '#src/shell/ui/brand/crest.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { ChromeDialogContent, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { PopoverButton } from '#src/shell/ui/overlays/popover-on-demand.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'accountStandingDialog.title', defaultMessage: 'Account standing' },
  yourAccountIs: { id: 'accountStandingDialog.yourAccountIs', defaultMessage: 'Your account is' },
  epic: { id: 'accountStandingDialog.epic', defaultMessage: 'EPIC' },
  allGood: { id: 'accountStandingDialog.allGood', defaultMessage: 'All good!' },
  offTheCharts: { id: 'accountStandingDialog.offTheCharts', defaultMessage: 'Off the charts' },
  punchline: { id: 'accountStandingDialog.punchline', defaultMessage: "We can't ban you." },
  explanation: {
    id: 'accountStandingDialog.punchlineExplanation',
    defaultMessage:
      "There's no OSTREL account to ban: your identity is a key only you hold. A community can remove you from itself, but nobody can remove you from OSTREL.",
  },
});

const STYLES = `
@keyframes standing-pulse { 50% { transform: scale(1.1); filter: drop-shadow(0 0 12px hsl(var(--success))) } }
@keyframes standing-breathe { from, to { transform: scale(0.9); opacity: 0.55 } 50% { transform: scale(1.25); opacity: 1 } }
`;

export interface AccountStandingDialogProps {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

export function AccountStandingDialog({ open, onOpenChange }: AccountStandingDialogProps) {
  const { formatMessage } = useAppIntl();
  const body = useRef<HTMLDivElement>(null);
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <ChromeDialogContent
        title={formatMessage(MESSAGES.title)}
        aria-describedby={undefined}
        contentClassName="justify-items-center gap-6 text-center"
        onOpenAutoFocus={(event) => {
          event.preventDefault();
          body.current?.focus();
        }}
      >
        <BrandAnimationStyles />
        <style>{STYLES}</style>
        <div ref={body} tabIndex={-1} className="grid justify-items-center gap-6 outline-none">
          <SarvikCrest size={104} />
          <div className="relative grid justify-items-center gap-1">
            <span
              aria-hidden
              className="absolute -inset-6 animate-[standing-breathe_0.9s_ease-in-out_infinite] rounded-full bg-[radial-gradient(closest-side,hsl(var(--success)/0.35),transparent)]"
            />
            <p className="caps relative">{formatMessage(MESSAGES.yourAccountIs)}</p>
            <p className="relative animate-[standing-pulse_0.9s_ease-in-out_infinite] text-5xl leading-none font-semibold tracking-wide text-success">
              {formatMessage(MESSAGES.epic)}
            </p>
          </div>
          <StandingMeter />
          <PopoverButton
            className="rounded-sm text-muted-foreground underline decoration-dotted underline-offset-4 hover:text-foreground"
            onMouseDown={(event) => event.preventDefault()}
            card={{
              'aria-label': formatMessage(MESSAGES.punchline),
              className: 'w-72 p-3 text-sm',
              children: formatMessage(MESSAGES.explanation),
            }}
          >
            {formatMessage(MESSAGES.punchline)}
          </PopoverButton>
        </div>
      </ChromeDialogContent>
    </Dialog>
  );
}

/** Four milestones on the track, and one that has left it. */
function StandingMeter() {
  const { formatMessage } = useAppIntl();
  return (
    <div aria-hidden className="w-64 pt-5 select-none">
      <div className="flex items-center">
        {[1, 2, 3, 4].map((milestone) => (
          <span key={milestone} className="contents">
            <Milestone className="size-5" />
            <span
              className={cn('h-1 flex-1 bg-success', milestone === 4 && 'ms-1 origin-left -rotate-24 rounded-full')}
            />
          </span>
        ))}
        <Milestone className="size-7 -translate-y-4" />
      </div>
      <div className="mt-1.5 flex justify-between text-xs text-muted-foreground">
        <span>{formatMessage(MESSAGES.allGood)}</span>
        <span>{formatMessage(MESSAGES.offTheCharts)}</span>
      </div>
    </div>
  );
}

const Milestone = ({ className }: { readonly className: string }) => (
  <span className={cn('grid flex-none place-items-center rounded-full bg-success text-success-foreground', className)}>
    <Check className="size-3/5 stroke-3" />
  </span>
);
