import { messageDescriptor } from '#src/i18n/message-descriptor.ts';

// Said in the column and beside it.
export const TURN_ON = messageDescriptor({ id: 'meshPage.turnOn', defaultMessage: 'Turn on mesh chat' });
