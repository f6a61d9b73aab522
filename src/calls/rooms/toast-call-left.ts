import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'persistentVoiceRoom.left.title', defaultMessage: 'You are no longer in the call' },
  noMember: { id: 'persistentVoiceRoom.left.noMember', defaultMessage: 'You are no longer a member of {place}.' },
  gone: { id: 'persistentVoiceRoom.left.gone', defaultMessage: 'You can no longer open {place}.' },
  mayNotJoin: { id: 'persistentVoiceRoom.left.mayNotJoin', defaultMessage: 'You may no longer join calls in {place}.' },
});

/** Tells the user why a call has ended without their action. */
export const toastCallLeft = (reason: Exclude<keyof typeof MESSAGES, 'title'>, place: string): void =>
  void toast({ title: translate(MESSAGES.title), description: translate(MESSAGES[reason], { place }) });
