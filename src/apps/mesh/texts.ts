import { messageDescriptor } from '#src/i18n/message-descriptor.ts';

// Used in the column and next to it.
export const TURN_ON = messageDescriptor({ id: 'meshPage.turnOn', defaultMessage: 'Turn on mesh chat' });
