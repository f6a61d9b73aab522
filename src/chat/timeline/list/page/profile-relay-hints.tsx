import { useEffect } from 'react';
import { wantProfileRelayHints } from '#src/core/profiles/profile-sync.ts';

/** While a chat is open, profiles of its people are also requested from the chat's relays. */
export function ProfileRelayHints({ relays }: { readonly relays: readonly string[] }): null {
  const list = relays.join(' ');
  useEffect(() => (list ? wantProfileRelayHints(list.split(' ')) : undefined), [list]);
  return null;
}
