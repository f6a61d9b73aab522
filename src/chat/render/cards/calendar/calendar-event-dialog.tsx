import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Dialog, DialogContent, DialogTitle } from '#src/shell/ui/overlays/dialog.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import type { CalendarEntry, ChannelCalendar } from '#src/chat/timeline/fold/types.ts';
import { CalendarEventHead } from './calendar-event-head.tsx';
import { RsvpPanel } from './rsvp-panel.tsx';

const ORGANIZED_BY = { id: 'calendarEventCard.organizedBy', defaultMessage: 'Organized by {name}' };

interface CalendarEventDialogProps {
  readonly calendar: ChannelCalendar;
  readonly event: CalendarEntry | undefined;
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** Shows all details of a calendar event. */
export const CalendarEventDialog = ({ calendar, event, open, onOpenChange }: CalendarEventDialogProps) =>
  event && (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent aria-describedby={undefined}>
        <EventDetails calendar={calendar} event={event} />
      </DialogContent>
    </Dialog>
  );

interface EventDetailsProps {
  readonly calendar: ChannelCalendar;
  readonly event: CalendarEntry;
}

function EventDetails({ calendar, event }: EventDetailsProps) {
  const { formatMessage } = useAppIntl();
  const { description, hashtags, title } = event;
  const { pubkey } = event.event;
  return (
    <div className="grid gap-4">
      <CalendarEventHead event={event}>
        <DialogTitle dir="auto" className="pe-8 wrap-anywhere">
          {title}
        </DialogTitle>
        <div className="text-sm text-muted-foreground">
          {formatMessage(ORGANIZED_BY, { name: <UserName key="name" pubkey={pubkey} /> })}
        </div>
      </CalendarEventHead>
      {description.trim() && (
        <div dir="auto" className="wrap-anywhere whitespace-pre-line">
          {description.trim()}
        </div>
      )}
      {hashtags.length > 0 && (
        <div className="flex flex-wrap gap-1.5">
          {hashtags.map((tag, index) => (
            <Pill key={index}>#{tag}</Pill>
          ))}
        </div>
      )}
      <div className="border-t border-line pt-4">
        <RsvpPanel
          tally={calendar.rsvpsFor(event)}
          canRsvp={calendar.canRsvp}
          isSettingRsvp={calendar.isSettingRsvp}
          onSet={(status) => calendar.setRsvp(event, status)}
        />
      </div>
    </div>
  );
}
