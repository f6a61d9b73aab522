import { messageDescriptor } from '#src/i18n/message-descriptor.ts';

export const RSVP_FAILED = messageDescriptor({ id: 'useCalendarEvents.rsvpFailed', defaultMessage: 'RSVP failed' });
