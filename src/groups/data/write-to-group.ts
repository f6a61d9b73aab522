import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { publishEvent, type Publisher, type PublishRequest } from '#src/core/publish/publish-event.ts';
import { isSilence, relayRejectionText } from '#src/core/relay/relay-rejection-text.ts';
import { translate } from '#src/i18n/translate.ts';

const NO_ANSWER = {
  id: 'groupWrite.noAnswer',
  defaultMessage: 'The server did not answer. Check your connection and try again.',
};

export type GroupWrite = Pick<PublishRequest, 'kind' | 'content' | 'tags' | 'prev' | 'created_at' | 'onSigned'>;

/**
 * Publishes an event only to the group's relay. If the relay doesn't accept it now, it is never sent, because an hour
 * later it could undo what others have done meanwhile. Rejects with the relay's reason, as a message for the user.
 */
export async function writeToGroup(publisher: Publisher, relay: RelayUrl, write: GroupWrite): Promise<NostrEvent> {
  let isSigned = false;
  try {
    return await publishEvent(publisher, {
      ...write,
      relay,
      isOnlyForNow: true,
      onSigned(event) {
        isSigned = true;
        write.onSigned?.(event);
      },
    });
  } catch (error) {
    if (!isSigned) throw error;
    throw new Error(isSilence(error) ? translate(NO_ANSWER) : relayRejectionText(error), { cause: error });
  }
}
