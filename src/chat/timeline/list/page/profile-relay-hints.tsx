import { useEffect } from 'react';
import { wantProfileRelayHints } from '#src/core/profiles/profile-sync.ts';

/** While a chat is open, the profiles of its people are also looked for on its relays. */
export function ProfileRelayHints({ relays }: { readonly relays: readonly string[] }): null {
  const list = relays.join(' ');
  useEffect(() => (list ? wantProfileRelayHints(list.split(' ')) : undefined), [list]);
  return null;
}
