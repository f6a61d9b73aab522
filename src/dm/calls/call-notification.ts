// What the page and the service worker share for notifications of incoming calls.
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';

/** Moderation of voice channels uses the same kind, but never inside a private message. */
export const DM_CALL_KIND = 23_314;

/** How long an incoming call rings. */
export const RING_MS = 45_000;

export const INCOMING_CALL = messageDescriptor({
  id: 'dmCallProvider.incoming',
  defaultMessage: 'Incoming call…',
});

/** Without an id, for a call that the service worker can't decrypt. Desktops only accept short tags. */
export const callNotificationTag = (callId = ''): string => `call:${callId.slice(0, 16)}`;
