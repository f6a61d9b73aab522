import { CalendarPlus, ChevronDown, MapPin } from 'lucide-react';
import { type FormEvent, useId, useState } from 'react';
import { nowMs } from '#src/core/clock.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { DateTimeField } from '#src/shell/ui/calendar/date-time-field.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { Field } from '#src/shell/ui/inputs/field.tsx';
import { Input, Textarea } from '#src/shell/ui/inputs/input.tsx';
import { Label } from '#src/shell/ui/inputs/label.tsx';
import { Switch } from '#src/shell/ui/inputs/switch.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { randomId } from '#src/accounts/signers/random-id.ts';
import type { CalendarEntry, ChannelCalendar } from '#src/chat/timeline/fold/types.ts';
import { useRun } from '#src/shell/ui/use-run.ts';
import { type EventForm, formOf, isFilledIn, newEventForm, planEvent, withFirstDay, withStart } from './event-form.ts';

const MESSAGES = messageDescriptorMap({
  createTitle: { id: 'createEventDialog.createTitle', defaultMessage: 'Create an event' },
  editTitle: { id: 'createEventDialog.editTitle', defaultMessage: 'Edit event' },
  createHeading: { id: 'createEventDialog.createHeading', defaultMessage: 'create an event' },
  editHeading: { id: 'createEventDialog.editHeading', defaultMessage: 'edit event' },
  intro: {
    id: 'createEventDialog.intro',
    defaultMessage: 'Schedule something for this channel. Members can RSVP.',
  },
  what: { id: 'createEventDialog.what', defaultMessage: 'What' },
  titlePlaceholder: { id: 'createEventDialog.titlePlaceholder', defaultMessage: 'Community call' },
  when: { id: 'createEventDialog.when', defaultMessage: 'When' },
  allDay: { id: 'createEventDialog.allDay', defaultMessage: 'All day' },
  createEvent: { id: 'createEventDialog.createEvent', defaultMessage: 'Create event' },
  saveChanges: { id: 'createEventDialog.saveChanges', defaultMessage: 'Save changes' },
  creating: { id: 'createEventDialog.creating', defaultMessage: 'Creating…' },
  eventCreated: { id: 'createEventDialog.eventCreated', defaultMessage: 'Event created' },
  eventUpdated: { id: 'createEventDialog.eventUpdated', defaultMessage: 'Event updated' },
  notSaved: {
    id: 'createEventDialog.notSaved',
    defaultMessage: "The event wasn't saved. Check your connection and try again.",
  },
});
const PROBLEMS = messageDescriptorMap({
  'no-start': { id: 'createEventDialog.pickStartTime', defaultMessage: 'Pick a start time' },
  'ends-early': { id: 'createEventDialog.endAfterStart', defaultMessage: 'End must be after start' },
});
const DETAILS = messageDescriptorMap({
  add: { id: 'createEventDialog.addDetails', defaultMessage: 'Add details' },
  fewer: { id: 'createEventDialog.fewerDetails', defaultMessage: 'Fewer details' },
  optional: { id: 'createEventDialog.optional', defaultMessage: '(optional)' },
  ends: { id: 'createEventDialog.ends', defaultMessage: 'Ends' },
  location: { id: 'createEventDialog.location', defaultMessage: 'Location' },
  locationPlaceholder: {
    id: 'createEventDialog.locationPlaceholder',
    defaultMessage: 'Voice channel, or a link / address',
  },
  description: { id: 'createEventDialog.description', defaultMessage: 'Description' },
  descriptionPlaceholder: { id: 'createEventDialog.descriptionPlaceholder', defaultMessage: "What's happening?" },
  tags: { id: 'createEventDialog.tags', defaultMessage: 'Tags' },
  tagsPlaceholder: { id: 'createEventDialog.tagsPlaceholder', defaultMessage: 'weekly standup' },
});

export interface CreateEventDialogProps {
  /** The calendar that the event is saved to, even if the user opens another channel. */
  readonly calendar: Pick<ChannelCalendar, 'save'>;
  /** The event being edited; omitted for a new one. */
  readonly editing?: CalendarEntry | undefined;
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** Remounts on every opening, which resets the form. */
export const CreateEventDialog = ({ open, ...props }: CreateEventDialogProps) => open && <OpenEventDialog {...props} />;

function OpenEventDialog({ calendar, editing, onOpenChange }: Omit<CreateEventDialogProps, 'open'>) {
  const { formatMessage } = useAppIntl();
  const id = useId();
  const [form, setForm] = useState(() => (editing ? formOf(editing) : newEventForm(nowMs())));
  // Kept across retries, so that they don't create a second event.
  const [identifier] = useState(() => editing?.identifier ?? randomId());
  const [isPicking, setPicking] = useState(false);
  const [problem, setProblem] = useState<keyof typeof PROBLEMS>();
  const { error, isRunning, isStuck, run } = useRun(formatMessage(MESSAGES.notSaved));
  const change = (changes: Partial<EventForm>) => setForm((before) => ({ ...before, ...changes }));

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (isRunning || !isFilledIn(form)) return;
    const plan = planEvent(form, identifier, Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC');
    setProblem(typeof plan === 'string' ? plan : undefined);
    if (typeof plan === 'string') return;
    // Keeps fields that other apps have set.
    const { image, participants, references, summary } = editing ?? {};
    const failure = await run(() => calendar.save({ image, participants, references, summary, ...plan }, editing));
    if (failure !== undefined) return;
    toast({ title: formatMessage(editing ? MESSAGES.eventUpdated : MESSAGES.eventCreated), description: plan.title });
    onOpenChange(false);
  };
  const saying = isRunning
    ? editing
      ? COMMON_MESSAGES.saving
      : MESSAGES.creating
    : editing
      ? MESSAGES.saveChanges
      : MESSAGES.createEvent;
  const trouble = problem ? formatMessage(PROBLEMS[problem]) : error;

  return (
    <Dialog open onOpenChange={(open) => open || (isRunning && !isStuck) || onOpenChange(false)}>
      <ChromeDialogContent
        keepsTyped
        title={formatMessage(editing ? MESSAGES.editTitle : MESSAGES.createTitle)}
        hideClose={isPicking}
        contentClassName={cn(
          isPicking && 'min-h-100 max-[28rem]:min-h-120 touch:min-h-112 touch:max-[28rem]:min-h-152',
        )}
        onEscapeKeyDown={(event) => isPicking && event.preventDefault()}
      >
        <form className="grid gap-4" inert={isPicking} onSubmit={(event) => void submit(event)}>
          <ChromeDialogHeader
            icon={<CalendarPlus />}
            title={formatMessage(editing ? MESSAGES.editHeading : MESSAGES.createHeading)}
            description={formatMessage(MESSAGES.intro)}
          />
          <Field id={`${id}what`} label={formatMessage(MESSAGES.what)}>
            <Input
              id={`${id}what`}
              value={form.title}
              maxLength={120}
              autoComplete="off"
              placeholder={formatMessage(MESSAGES.titlePlaceholder)}
              onChange={({ currentTarget }) => change({ title: currentTarget.value })}
            />
          </Field>
          <Field
            id={`${id}when`}
            label={formatMessage(MESSAGES.when)}
            beside={
              <Label className="flex items-center gap-2 font-normal text-muted-foreground">
                {formatMessage(MESSAGES.allDay)}
                <Switch checked={form.isAllDay} onCheckedChange={(isAllDay) => change({ isAllDay })} />
              </Label>
            }
          >
            {form.isAllDay ? (
              <DateTimeField
                key="day"
                id={`${id}when`}
                mode="date"
                value={form.firstDay}
                onChange={(day) => setForm((before) => withFirstDay(before, day))}
                onOpenChange={setPicking}
              />
            ) : (
              <DateTimeField
                key="time"
                id={`${id}when`}
                mode="datetime"
                value={form.start}
                onChange={(start) => setForm((before) => withStart(before, start))}
                onOpenChange={setPicking}
              />
            )}
          </Field>
          <EventDetails {...{ change, form, setPicking }} isOpenAtFirst={hasDetails(editing)} />
          {trouble && <ErrorLine>{trouble}</ErrorLine>}
          <ChromeDialogFooter>
            <Button variant="ghost" disabled={isRunning && !isStuck} onClick={() => onOpenChange(false)}>
              {formatMessage(COMMON_MESSAGES.cancel)}
            </Button>
            <Button type="submit" variant="primary" busy={isRunning} disabled={!isFilledIn(form)}>
              {formatMessage(saying)}
            </Button>
          </ChromeDialogFooter>
        </form>
      </ChromeDialogContent>
    </Dialog>
  );
}

const hasDetails = (event: CalendarEntry | undefined): boolean =>
  event !== undefined && Boolean(event.end || event.location || event.description || event.hashtags.length > 0);

interface EventDetailsProps {
  readonly form: EventForm;
  readonly change: (changes: Partial<EventForm>) => void;
  readonly setPicking: (isPicking: boolean) => void;
  readonly isOpenAtFirst: boolean;
}

/** The optional fields of an event. */
function EventDetails({ change, form, isOpenAtFirst, setPicking }: EventDetailsProps) {
  const { formatMessage } = useAppIntl();
  const [isOpen, setOpen] = useState(isOpenAtFirst);
  const id = useId();
  return (
    <div className="grid gap-4">
      <button
        type="button"
        aria-expanded={isOpen}
        aria-controls={id}
        className="flex items-center gap-1.5 justify-self-start font-medium touch:min-h-11"
        onClick={() => setOpen(!isOpen)}
      >
        {formatMessage(isOpen ? DETAILS.fewer : DETAILS.add)}
        <span className="font-normal text-muted-foreground">{formatMessage(DETAILS.optional)}</span>
        <ChevronDown aria-hidden className={cn('size-3.5 stroke-2 transition-transform', isOpen && 'rotate-180')} />
      </button>
      {isOpen && (
        <div id={id} className="grid gap-4">
          <Field id={`${id}end`} label={formatMessage(DETAILS.ends)}>
            <DateTimeField
              key={String(form.isAllDay)}
              id={`${id}end`}
              mode={form.isAllDay ? 'date' : 'datetime'}
              value={form.isAllDay ? form.lastDay : form.end}
              onChange={(end) => change(form.isAllDay ? { lastDay: end } : { end })}
              onOpenChange={setPicking}
            />
          </Field>
          <Field id={`${id}place`} label={formatMessage(DETAILS.location)}>
            <div className="relative">
              <MapPin aria-hidden className="absolute start-3 top-3 size-4 text-muted-foreground" />
              <Input
                id={`${id}place`}
                className="ps-9"
                value={form.location}
                maxLength={200}
                placeholder={formatMessage(DETAILS.locationPlaceholder)}
                onChange={({ currentTarget }) => change({ location: currentTarget.value })}
              />
            </div>
          </Field>
          <Field id={`${id}text`} label={formatMessage(DETAILS.description)}>
            <Textarea
              id={`${id}text`}
              rows={3}
              value={form.description}
              maxLength={2000}
              placeholder={formatMessage(DETAILS.descriptionPlaceholder)}
              onChange={({ currentTarget }) => change({ description: currentTarget.value })}
            />
          </Field>
          <Field id={`${id}tags`} label={formatMessage(DETAILS.tags)}>
            <Input
              id={`${id}tags`}
              value={form.tags}
              autoComplete="off"
              placeholder={formatMessage(DETAILS.tagsPlaceholder)}
              onChange={({ currentTarget }) => change({ tags: currentTarget.value })}
            />
          </Field>
        </div>
      )}
    </div>
  );
}
