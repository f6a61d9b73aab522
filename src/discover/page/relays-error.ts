import { messageDescriptor } from '#src/i18n/message-descriptor.ts';

export const RELAYS_ERROR = messageDescriptor({
  id: 'discoverPage.relaysError',
  defaultMessage: "Couldn't reach the relays. Try again.",
});
