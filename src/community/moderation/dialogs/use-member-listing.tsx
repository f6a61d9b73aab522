import { useEffect, useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import type { GuestbookWait } from '#src/community/admin/guestbook/walk-guestbook.ts';

const MESSAGES = messageDescriptorMap({
  step: { id: 'banMemberDialog.step.listingMembers', defaultMessage: 'Reading the member list ({count})' },
  endless: {
    id: 'banMemberDialog.endless',
    defaultMessage:
      'New entries keep coming, maybe on purpose. You can go on with the members known by now. Anyone missing loses access until staff send them the keys.',
  },
  goOn: { id: 'banMemberDialog.goOn', defaultMessage: 'Go on with known members' },
});

/**
 * Any member can flood the list with joins and thereby delay a key change. So after this time, the user may continue
 * without the rest.
 */
const OFFER_AFTER_MS = 600_000;

/**
 * For dialogs that wait for the member list. `isListing`: whether they are waiting now. `offer`: a button to stop
 * waiting, once it takes too long.
 */
export function useMemberListing(isListing: boolean) {
  const { formatMessage } = useAppIntl();
  const [count, setCount] = useState(0);
  const [enough, setEnough] = useState<AbortController>();
  const [isEndless, setEndless] = useState(false);
  useEffect(() => {
    if (!isListing) return undefined;
    const timer = setTimeout(setEndless, OFFER_AFTER_MS, true);
    return () => {
      clearTimeout(timer);
      setEndless(false);
    };
  }, [isListing]);
  const begin = (): GuestbookWait => {
    const ending = new AbortController();
    setEnough(ending);
    setCount(0);
    return { enough: ending.signal, onProgress: setCount };
  };
  const offer = isEndless && (
    <>
      <p className="text-sm text-warning">{formatMessage(MESSAGES.endless)}</p>
      <Button variant="outline" onClick={() => enough?.abort()}>
        {formatMessage(MESSAGES.goOn)}
      </Button>
    </>
  );
  return { begin, offer, step: formatMessage(MESSAGES.step, { count }) };
}
