import { useEffect, useEffectEvent, useState } from 'react';
import { useSettings } from '#src/core/config/use-setting.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { type ChannelId, type EventId, parseChannelId, parseEventId } from '#src/core/contracts/ids.ts';
import { readLocalObject, writeLocal } from '#src/core/local-storage.ts';
import { dialogAnchorKey } from '#src/core/names/storage-keys.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { isRecord } from '#src/core/shapes.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { useRun } from '#src/shell/ui/use-run.ts';
import { buildDefinitionTags, parseStoredDefinitions } from '#src/chat/timeline/fold/definitions/definition-tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { useChannelSendRetry } from '#src/community/sync/send/use-channel-send-retry.ts';
import { useSendChannelMessage } from '#src/community/sync/send/use-send-channel-message.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { canBeAnchor } from './anchor-proof.ts';
import type { DialogMessageRef } from './dialog-entries.ts';
import type { FoldedDialog } from './fold-dialogs.ts';
import type { Dialogs } from './use-dialogs.ts';

const TEXTS = messageDescriptorMap({
  sendFailed: { id: 'dialogs.sendFailed', defaultMessage: 'Could not send the message.' },
  tooLong: {
    id: 'dialogs.firstMessageTooLong',
    defaultMessage: 'The first message of a dialog can’t be this long. Shorten it, or send the rest afterwards.',
  },
  finishAnchor: {
    id: 'dialogs.finishAnchor',
    defaultMessage:
      'Your message was sent, but the dialog could not be linked. Retry to link it without sending it again.',
  },
});

/** Sent, but not yet known as the message in whose thread the dialog goes on. */
interface SentFirst {
  readonly ref: DialogMessageRef;
  readonly proof: NostrEvent;
}

export interface FirstMessage {
  /** Fails with a text for the person; then nothing has left. */
  readonly begin: (text: string, tags: readonly string[][]) => Promise<void>;
  /** Until the dialog names it. */
  readonly sent: DialogMessageRef | undefined;
  /** The same for those who answer it. */
  readonly message: TimelineMessage | undefined;
  /** Why the dialog doesn't name it. */
  readonly error: string | undefined;
  readonly retry: () => void;
}

/**
 * A dialog goes on in the thread of a message in the main chat, which whoever writes first sends. That it was sent is
 * noted before anything else happens, so after a reload it is linked and not sent again.
 */
export function useFirstMessage(
  dialog: FoldedDialog,
  channel: CommunityChannel | undefined,
  { isLoading, setAnchor }: Pick<Dialogs, 'isLoading' | 'setAnchor'>,
): FirstMessage {
  const { community, communityId, me } = useCommunityPage();
  const settings = useSettings(['definitions', 'definitionsAutoAttach']);
  const send = useSendChannelMessage(community, channel);
  const { discard } = useChannelSendRetry(community, channel);
  const { error, isRunning, run } = useRun(translate(TEXTS.finishAnchor));
  const key = dialogAnchorKey(communityId, me ?? '', dialog.id);
  const [sent, setSent] = useState(() => readSent(key));
  const hasAnchor = dialog.anchor !== undefined;

  const link = useEffectEvent(() => {
    if (sent) void run(() => setAnchor(dialog.id, sent.ref, sent.proof));
  });
  const isWaiting = sent !== undefined && !hasAnchor && !isLoading;
  const [tries, setTries] = useState(0);
  useEffect(() => {
    if (isWaiting) link();
  }, [isWaiting, tries]);
  useEffect(() => {
    if (hasAnchor) writeLocal(key, null);
  }, [hasAnchor, key]);

  const begin = async (text: string, tags: readonly string[][]) => {
    if (!channel) throw new Error(translate(TEXTS.sendFailed));
    const definitions = settings.definitionsAutoAttach
      ? buildDefinitionTags(text, parseStoredDefinitions(settings.definitions, me))
      : [];
    if (!canBeAnchor(text, [...tags, ...definitions])) throw new Error(translate(TEXTS.tooLong));
    const { rumorId, wrap } = await send({ content: text, extraTags: [...tags] });
    if (!wrap) {
      // It would wait in the main chat for another try, and the text is in the composer again.
      discard(rumorId);
      throw new Error(translate(TEXTS.sendFailed));
    }
    const first = { ref: refOf(rumorId, channel.idHex), proof: wrap };
    writeLocal(key, JSON.stringify(first));
    setSent(first);
  };
  const waiting = hasAnchor ? undefined : sent?.ref;
  return {
    begin,
    sent: waiting,
    message: waiting && me && messageOf(waiting, me),
    error: waiting && !isRunning && error ? translate(TEXTS.finishAnchor) : undefined,
    retry: () => setTries((count) => count + 1),
  };
}

const refOf = (id: EventId, source: ChannelId): DialogMessageRef => ({ id, source }) as DialogMessageRef;

/** As much of it as an answer needs. */
const messageOf = ({ id, source }: DialogMessageRef, pubkey: string): TimelineMessage => ({
  id,
  pubkey,
  kind: CHAT_MESSAGE_KIND,
  created_at: 0,
  content: '',
  tags: [['channel', source]],
});

function readSent(key: string): SentFirst | undefined {
  const { proof, ref } = readLocalObject(key) ?? {};
  const id = isRecord(ref) ? parseEventId(ref['id']) : undefined;
  const source = isRecord(ref) ? parseChannelId(ref['source']) : undefined;
  return id && source && isRecord(proof)
    ? { ref: refOf(id, source), proof: proof as unknown as NostrEvent }
    : undefined;
}
