import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';

/** Messages about failed reactions. */
export const REACTION_TEXTS = messageDescriptorMap({
  notSent: { id: 'useReact.notSent', defaultMessage: "Your reaction wasn't sent" },
  notRemoved: { id: 'useReact.notRemoved', defaultMessage: "Your reaction couldn't be removed" },
});
