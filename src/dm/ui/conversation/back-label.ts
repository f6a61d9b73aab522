import { messageDescriptor } from '#src/i18n/message-descriptor.ts';

export const BACK_TO_CONVERSATIONS = messageDescriptor({
  id: 'dmsPage.backToConversations',
  defaultMessage: 'Back to conversations',
});
