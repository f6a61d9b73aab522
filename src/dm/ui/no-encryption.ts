import { messageDescriptor } from '#src/i18n/message-descriptor.ts';

export const NO_ENCRYPTION = messageDescriptor({
  id: 'dmsPage.list.unsupported',
  defaultMessage: "Your way of signing in can't encrypt, so there are no direct messages.",
});
