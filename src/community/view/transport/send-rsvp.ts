import { RSVP_FAILED } from '#src/chat/timeline/fold/events/rsvp-failed.ts';
import { toastUnsigned } from '#src/community/sync/send/toast-unsigned.ts';
import { translate } from '#src/i18n/translate.ts';
import type { CalendarEntry, RsvpStatus } from '#src/chat/timeline/fold/types.ts';
import type { SendInChannel } from './use-message-details.ts';

/** If sending fails, the UI shows no response, so this reports the reason. */
export const sendRsvp = (send: SendInChannel, entry: CalendarEntry, status: RsvpStatus): Promise<void> =>
  send(({ rsvpTo }) => rsvpTo(entry, status)).catch((error) => toastUnsigned(error, translate(RSVP_FAILED)));
