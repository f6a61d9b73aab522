import type { Rumor } from '#src/core/contracts/events.ts';
import { REACTION_KIND } from '#src/core/nostr/kinds.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { REACTION_TEXTS } from '#src/chat/timeline/fold/reactions/reaction-texts.ts';
import { APP_STATE_KIND } from '#src/community/protocol/kinds.ts';
import { toastUnsigned } from './toast-unsigned.ts';

const APP_NOT_SENT = messageDescriptor({
  id: 'toastUndone.appNotSent',
  defaultMessage: "What you did in the app wasn't sent",
});
export const NOT_DELETED = messageDescriptor({
  id: 'useChannelSendRetry.notDeleted',
  defaultMessage: "The message couldn't be deleted",
});

/** Reports that a reaction, a deletion or an app's update wasn't signed, although the page had already shown its effect. */
export function toastUndone(reason: unknown, { kind, tags }: Pick<Rumor, 'kind' | 'tags'>): void {
  if (kind === APP_STATE_KIND) return toastUnsigned(reason, translate(APP_NOT_SENT));
  const isWithdrawal = tagValue(tags, 'k') === String(REACTION_KIND);
  const ofDeletion = isWithdrawal ? REACTION_TEXTS.notRemoved : NOT_DELETED;
  toastUnsigned(reason, translate(kind === REACTION_KIND ? REACTION_TEXTS.notSent : ofDeletion));
}
