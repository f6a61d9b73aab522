// Mentioning somebody from anywhere: the composers on the screen listen, and whoever shows a person tells them.
import { useEffect, useEffectEvent } from 'react';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';

const listeners = new Set<(text: string) => void>();

/** Gives the composer the text to insert, for as long as it is there. */
export function useMentionListener(listener: (text: string) => void): void {
  const onMention = useEffectEvent(listener);
  useEffect(() => {
    const own = (text: string) => onMention(text);
    listeners.add(own);
    return () => void listeners.delete(own);
  }, []);
}

/** False when there is nobody to write to, or nobody with such a key. */
export function mentionProfile(pubkey: string): boolean {
  const npub = safeNpubEncode(pubkey);
  if (!npub) return false;
  for (const listener of listeners) listener(`nostr:${npub} `);
  return listeners.size > 0;
}
