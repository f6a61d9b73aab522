import { Check, CircleHelp, X } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import type { RsvpStatus, RsvpTally } from '#src/chat/timeline/fold/types.ts';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';

const MESSAGES = messageDescriptorMap({
  going: { id: 'calendarEventCard.going', defaultMessage: 'Going' },
  maybe: { id: 'calendarEventCard.maybe', defaultMessage: 'Maybe' },
  cantGo: { id: 'calendarEventCard.cantGo', defaultMessage: "Can't go" },
  goingCount: { id: 'calendarEventCard.goingCount', defaultMessage: '{count} going' },
  maybeCount: { id: 'calendarEventCard.maybeCount', defaultMessage: '{count} maybe' },
  cantGoCount: { id: 'calendarEventCard.cantGoCount', defaultMessage: "{count} can't go" },
  noRsvps: { id: 'calendarEventCard.noRsvps', defaultMessage: 'No RSVPs yet.' },
});

const ANSWERS = [
  {
    status: 'accepted',
    icon: Check,
    label: MESSAGES.going,
    count: MESSAGES.goingCount,
    tone: 'aria-pressed:bg-success/15 aria-pressed:text-success',
  },
  {
    status: 'tentative',
    icon: CircleHelp,
    label: MESSAGES.maybe,
    count: MESSAGES.maybeCount,
    tone: 'aria-pressed:bg-wash-3',
  },
  {
    status: 'declined',
    icon: X,
    label: MESSAGES.cantGo,
    count: MESSAGES.cantGoCount,
    tone: 'aria-pressed:bg-destructive/15 aria-pressed:text-destructive',
  },
] as const;

const MAX_AVATARS = 5;

interface RsvpPanelProps {
  readonly tally: RsvpTally;
  readonly canRsvp: boolean;
  readonly isSettingRsvp: boolean;
  readonly onSet: (status: RsvpStatus) => void;
}

/** Buttons to answer an invitation, and everyone's answers. */
export function RsvpPanel({ tally, canRsvp, isSettingRsvp, onSet }: RsvpPanelProps) {
  const { formatMessage } = useAppIntl();
  const groups = ANSWERS.filter(({ status }) => tally[status].length > 0);
  return (
    <div className="grid gap-2">
      {canRsvp && (
        <div className="flex flex-wrap gap-1.5">
          {ANSWERS.map(({ status, icon: Icon, label, tone }) => (
            <button
              key={status}
              type="button"
              aria-pressed={tally.mine === status}
              disabled={isSettingRsvp}
              className={cn(
                'flex h-8 flex-[1_0_auto] items-center justify-center gap-1.5 rounded-md border border-line px-1.5 text-sm font-medium hover:bg-wash aria-pressed:border-current touch:h-11',
                tone,
              )}
              onClick={() => onSet(status)}
            >
              <Icon aria-hidden className="size-4 stroke-2" />
              {formatMessage(label)}
            </button>
          ))}
        </div>
      )}
      {groups.map(({ status, count }) => (
        <div key={status} className="flex items-center justify-between gap-2 text-sm text-muted-foreground">
          {formatMessage(count, { count: tally[status].length })}
          <AttendeeFaces pubkeys={tally[status]} />
        </div>
      ))}
      {groups.length === 0 && <div className="text-sm text-muted-foreground">{formatMessage(MESSAGES.noRsvps)}</div>}
    </div>
  );
}

const AttendeeFaces = ({ pubkeys }: { readonly pubkeys: readonly string[] }) => (
  <span className="flex items-center">
    {pubkeys.slice(0, MAX_AVATARS).map((pubkey) => (
      <PersonAvatar key={pubkey} pubkey={pubkey} withName className="-ms-1.5 size-6 text-2xs ring-2 ring-card" />
    ))}
    {pubkeys.length > MAX_AVATARS && <span className="num ms-1">+{pubkeys.length - MAX_AVATARS}</span>}
  </span>
);
