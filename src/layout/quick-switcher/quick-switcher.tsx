'use no memo';

import { useEffect, useRef, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useBootSettled } from '#src/core/sync/boot-settled.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { translate } from '#src/i18n/translate.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';

const QuickSwitcherDialog = lazyPart(
  'page',
  async () => (await import('./quick-switcher-dialog.tsx')).QuickSwitcherDialog,
);
const CommunitySteps = lazyPart('following', async () => (await import('./community-steps.ts')).CommunitySteps);

/** Ctrl+K opens the search for everything; Alt with an arrow key opens the next channel. */
export function QuickSwitcher() {
  const { user } = useCurrentUser();
  const isSettled = useBootSettled();
  const [text, setText] = useState<string>();
  const lastKey = useRef<KeyboardEvent>(undefined);
  const close = () => setText(undefined);

  useEffect(() => {
    if (!user) return undefined;
    const onKey = (event: KeyboardEvent) => {
      lastKey.current = event;
      const { altKey, ctrlKey, key, metaKey, shiftKey } = event;
      if ((ctrlKey || metaKey) && !altKey && !shiftKey && key.toLowerCase() === 'k') {
        event.preventDefault();
        setText((open) => (open === undefined ? '' : undefined));
      }
    };
    window.addEventListener('keydown', onKey);
    return () => window.removeEventListener('keydown', onKey);
  }, [user]);
  // Takes what is typed until the dialog has loaded. Otherwise it would end up in the message box.
  const earlyField = (
    <input
      // oxlint-disable-next-line jsx-a11y/no-autofocus -- the user has just asked for it
      autoFocus
      className="dialog early-search"
      placeholder={translate(COMMON_MESSAGES.search)}
      value={text}
      onChange={(event) => setText(event.target.value)}
      onKeyDown={({ key }) => key === 'Escape' && close()}
    />
  );
  return (
    <>
      {user && isSettled && (
        <SeldomPart>
          <CommunitySteps lastKey={lastKey} />
        </SeldomPart>
      )}
      {text !== undefined && (
        <AskedPart place={earlyField} onFailure={close}>
          <QuickSwitcherDialog text={text} onText={setText} onClose={close} />
        </AskedPart>
      )}
    </>
  );
}
