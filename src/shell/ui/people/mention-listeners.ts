// Mentioning somebody from anywhere: the composers on the screen listen, and whoever shows a person tells them.
import { useEffect, useEffectEvent } from 'react';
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

const listeners = new Set<MentionListener>();

/** Gives the composer the text to insert, for as long as it is there. */
export function useMentionListener(listener: MentionListener): void {
  const onMention = useEffectEvent(listener);
  useEffect(() => {
    const own = (text: string) => onMention(text);
    listeners.add(own);
    return () => void listeners.delete(own);
  }, []);
}

/** False when there is nobody to write to, or nobody with such a key; whoever asked for it hears of it. */
export function mentionProfile(pubkey: string): boolean {
  const npub = safeNpubEncode(pubkey);
  const answers = npub ? [...listeners].map((listener) => listener(`nostr:${npub} `)) : [];
  const isTaken = answers.some((answer) => answer !== false);
  if (!isTaken) toast({ title: translate(OPEN_CHANNEL) });
  return isTaken;
}
