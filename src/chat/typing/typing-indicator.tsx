'use no memo';

import { useContext } from 'react';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';

const Typers = lazyPart('page', async () => (await import('./typers.tsx')).Typers);

/** Shows who is typing. Keeps its height when nobody is, so that the conversation above doesn't move. */
export function TypingIndicator({ pubkeys }: { readonly pubkeys: readonly string[] }) {
  const { mutedPubkeys } = useContext(MuteListContext);
  const typers = pubkeys.filter((pubkey) => !mutedPubkeys.has(pubkey));
  return (
    <div className="h-6 flex-none px-4 swipes:px-3">
      <SeldomPart>{typers.length > 0 && <Typers pubkeys={typers} />}</SeldomPart>
    </div>
  );
}
