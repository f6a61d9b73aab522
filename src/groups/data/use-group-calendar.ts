import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useContext } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { CALENDAR_DATE_KIND, CALENDAR_RSVP_KIND, CALENDAR_TIME_KIND, DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { translate } from '#src/i18n/translate.ts';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { RSVP_FAILED } from '#src/chat/timeline/fold/events/rsvp-failed.ts';
import { dedupeCalendarEvents, tallyRsvps } from '#src/chat/timeline/fold/events/calendar-events.ts';
import type { CalendarEntry, CalendarEventInput, ChannelCalendar, RsvpStatus } from '#src/chat/timeline/fold/types.ts';
import { calendarAddress, groupCalendarEventTags, rsvpsByEvent, rsvpTags } from '../model/group-calendar.ts';
import { DELETE_GROUP_EVENT_KIND } from '../model/group-kinds.ts';
import { isDatedAhead } from './dated-ahead.ts';
import { calendarKey, rsvpsKey } from './group-keys.ts';
import { useGroupWrite } from './use-group-write.ts';
import { useRelayEvents } from './use-relay-events.ts';

const TIMES = { freshMs: 15_000, refetchMs: 60_000, isWhole: true };

interface Answer {
  readonly entry: CalendarEntry;
  readonly status: RsvpStatus;
}

/** The calendar events of a group, and who attends them. `save` and `remove` reject with the relay's reason. */
export function useGroupCalendar(relayUrl: RelayUrl, groupId: string, canModerate: boolean): ChannelCalendar {
  const queryClient = useQueryClient();
  const me = useContext(CurrentUserContext).user?.pubkey;
  const write = useGroupWrite(relayUrl);
  const [eventsKey, answersKey] = [calendarKey(relayUrl, groupId), rsvpsKey(relayUrl, groupId)];
  const { data: events = [] } = useRelayEvents({
    queryKey: eventsKey,
    relay: relayUrl,
    filter: { kinds: [CALENDAR_DATE_KIND, CALENDAR_TIME_KIND], '#h': [groupId], limit: 200 },
    ...TIMES,
  });
  const { data: answers = [] } = useRelayEvents({
    queryKey: answersKey,
    relay: relayUrl,
    filter: { kinds: [CALENDAR_RSVP_KIND], '#h': [groupId], limit: 1_000 },
    ...TIMES,
  });
  const rsvps = rsvpsByEvent(answers);

  const changeEvents = (change: (events: readonly Rumor[]) => readonly Rumor[]) => {
    queryClient.setQueryData<readonly Rumor[]>(eventsKey, (known = []) => change(known));
    void queryClient.invalidateQueries({ queryKey: eventsKey });
  };
  const remove = async ({ event, kind }: CalendarEntry) => {
    // Users can only delete their own events; admins use another kind to delete those of others.
    const isMine = event.pubkey === me;
    const tags = [['e', event.id], ...(isMine ? [['k', String(kind)]] : []), ['h', groupId]];
    await write({ kind: isMine ? DELETION_KIND : DELETE_GROUP_EVENT_KIND, tags });
    changeEvents((known) => known.filter(({ id }) => id !== event.id));
  };
  const saving = useMutation({
    mutationFn: async ({ input, previous }: { input: CalendarEventInput; previous?: CalendarEntry | undefined }) => {
      const tags = groupCalendarEventTags(groupId, input);
      const saved = await write({ kind: input.kind, content: input.description, tags, prev: previous?.event });
      changeEvents((known) => [saved, ...known]);
      // All-day events have a different kind than those with a time, so the new event doesn't replace the old one.
      if (previous && previous.kind !== input.kind) await remove(previous);
    },
    networkMode: 'always',
  });
  const answering = useMutation({
    mutationFn: ({ entry, status }: Answer) =>
      write({ kind: CALENDAR_RSVP_KIND, tags: rsvpTags(groupId, entry, status) }),
    onMutate: async ({ entry, status }) => {
      if (!me) return undefined;
      await queryClient.cancelQueries({ queryKey: answersKey }, { revert: false });
      const before = queryClient.getQueryData<readonly Rumor[]>(answersKey) ?? [];
      const tags = rsvpTags(groupId, entry, status);
      const mine = {
        id: tags.join(),
        kind: CALENDAR_RSVP_KIND,
        pubkey: me,
        created_at: nowSeconds(),
        content: '',
        tags,
      };
      const isOld = (answer: Rumor) => answer.pubkey === me && tagValue(answer.tags, 'a') === calendarAddress(entry);
      const others = before.filter((answer) => !isOld(answer));
      queryClient.setQueryData<readonly Rumor[]>(answersKey, [mine, ...others]);
      return before;
    },
    onError: (error, _, before) => {
      if (before) queryClient.setQueryData(answersKey, before);
      toastFailure(translate(RSVP_FAILED), error);
    },
    onSettled: () => void queryClient.invalidateQueries({ queryKey: answersKey }),
    networkMode: 'always',
  });

  return {
    events: dedupeCalendarEvents(events.filter((event) => !isDatedAhead(event))),
    canModerate,
    canRsvp: me !== undefined,
    isSaving: saving.isPending,
    isSettingRsvp: answering.isPending,
    save: (input, previous) => saving.mutateAsync({ input, previous }),
    remove,
    rsvpsFor: (entry) => tallyRsvps(rsvps.get(calendarAddress(entry)) ?? [], me),
    setRsvp: (entry, status) => answering.mutate({ entry, status }),
  };
}
