import { messageDescriptor } from '#src/i18n/message-descriptor.ts';

export const ADD_SERVER = messageDescriptor({ id: 'addDialog.addServer', defaultMessage: 'Add server' });
