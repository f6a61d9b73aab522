import { useEffect, useEffectEvent, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { useRun } from '#src/shell/ui/use-run.ts';
import { buildDefinitionTags, parseStoredDefinitions } from '#src/chat/timeline/fold/definitions/definition-tags.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { onOutboxEntries } from '#src/community/sync/outbox/channel-outbox.ts';
import { useChannelSendRetry } from '#src/community/sync/send/use-channel-send-retry.ts';
import { useSendChannelMessage } from '#src/community/sync/send/use-send-channel-message.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { canBeAnchor } from './anchor-proof.ts';
import type { DialogMessageRef } from './dialog-entries.ts';
import type { FoldedDialog } from './fold-dialogs.ts';
import { linkFirstMessage, noteSentFirst, readSentFirst } from './link-first-message.ts';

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

export interface FirstMessage {
  /**
   * Resolves to the message in whose thread the dialog continues. Rejects with a text for the user if nothing was sent.
   */
  readonly begin: (text: string, tags: readonly string[][]) => Promise<DialogMessageRef>;
  /** The sent message, until the dialog is linked to it. */
  readonly sent: DialogMessageRef | undefined;
  /** Why the dialog couldn't be linked to the message. */
  readonly error: string | undefined;
  readonly retry: () => void;
}

/** Sends the first message of a dialog, and links the dialog to it. */
export function useFirstMessage(dialog: FoldedDialog, channel: CommunityChannel | undefined): FirstMessage {
  const { community, me } = useCommunityPage();
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const settings = useSettings(['definitions', 'definitionsAutoAttach']);
  const send = useSendChannelMessage(community, channel);
  const { discard } = useChannelSendRetry(community, channel);
  const { error, isRunning, run } = useRun(translate(TEXTS.finishAnchor));
  const [sent, setSent] = useState(() =>
    community && me ? readSentFirst(community.idHex, me, dialog.id)?.ref : undefined,
  );
  const waiting = dialog.anchors.some(({ author }) => author === me) ? undefined : sent;

  const link = () => {
    if (!community || !user) return;
    void run(async () => {
      if ((await linkFirstMessage({ community, pool, user }, dialog.id)) === 'gone') setSent(undefined);
    });
  };
  const linkNow = useEffectEvent(link);
  const isWaiting = waiting !== undefined;
  useEffect(() => {
    if (!isWaiting) return undefined;
    linkNow();
    return onOutboxEntries(() => linkNow());
  }, [isWaiting]);

  const begin = async (text: string, tags: readonly string[][]) => {
    if (!channel || !community || !user) throw new Error(translate(TEXTS.sendFailed));
    const definitions = settings.definitionsAutoAttach
      ? buildDefinitionTags(text, parseStoredDefinitions(settings.definitions, me))
      : [];
    if (!canBeAnchor(text, [...tags, ...definitions])) throw new Error(translate(TEXTS.tooLong));
    const { rumorId, wrap } = await send({ content: text, extraTags: [...tags] });
    if (!wrap) {
      // Otherwise the message would wait in the main chat, although the composer has restored its text.
      discard(rumorId);
      throw new Error(translate(TEXTS.sendFailed));
    }
    const ref = { id: rumorId, source: channel.idHex } as DialogMessageRef;
    noteSentFirst(community.idHex, user.pubkey, dialog.id, { ref, proof: wrap });
    setSent(ref);
    return ref;
  };
  return {
    begin,
    sent: waiting,
    error: waiting && !isRunning && error ? translate(TEXTS.finishAnchor) : undefined,
    retry: link,
  };
}
