// Mentioning somebody from anywhere: the composers on the screen listen, and whoever shows a person tells them.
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

/** Says false when it only wants to know. */
type MentionListener = (text: string) => void | false;

const mentions = new Listeners<[text: string, take: () => void]>();

/** Gives the composer the text to insert, for as long as it is there. */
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

/** False when there is nobody to write to, or nobody with such a key; whoever asked for it hears of it. */
export function mentionProfile(pubkey: string): boolean {
  const npub = safeNpubEncode(pubkey);
  return mentionAs(npub && `nostr:${npub}`);
}

/** The same for somebody who is mentioned in other words. */
export function mentionAs(words: string | undefined): boolean {
  let isTaken = false;
  if (words) mentions.notify(`${words} `, () => (isTaken = true));
  if (!isTaken) toast({ title: translate(OPEN_CHANNEL) });
  return isTaken;
}
