// Lets any component mention a person: mounted composers listen and insert the mention.
import { useEffect, useEffectEvent } from 'react';
import { Listeners } from '#src/core/listeners.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '../toasts/toast.ts';

const OPEN_CHANNEL = messageDescriptor({
  id: 'profilePreviewCard.openChannelToMention',
  defaultMessage: 'Open a channel to mention someone',
});

/** Returns false if it hasn't inserted the text. */
type MentionListener = (text: string) => void | false;

const mentions = new Listeners<[text: string, take: () => void]>();

/** Passes the text to insert to a composer while it is mounted. */
export function useMentionListener(listener: MentionListener): void {
  const onMention = useEffectEvent(listener);
  useEffect(
    () =>
      mentions.subscribe((text, take) => {
        if (onMention(text) !== false) take();
      }),
    [],
  );
}

/** Returns false, after telling the user, if no composer is open or the public key is invalid. */
export function mentionProfile(pubkey: string): boolean {
  const npub = safeNpubEncode(pubkey);
  return mentionAs(npub && `nostr:${npub}`);
}

/** The same with another text, for people without a public key. */
export function mentionAs(words: string | undefined): boolean {
  let isTaken = false;
  if (words) mentions.notify(`${words} `, () => (isTaken = true));
  if (!isTaken) toast({ title: translate(OPEN_CHANNEL) });
  return isTaken;
}
