import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';

const NOT_PREPARED = messageDescriptor({
  id: 'push.notPrepared',
  defaultMessage: "OSTREL couldn't prepare background notifications. Check your connection and try again.",
});

/** An error with a message for the user; the cause is for the console. */
export const notPrepared = (cause: unknown): Error => new Error(translate(NOT_PREPARED), { cause });
