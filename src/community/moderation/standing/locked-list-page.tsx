import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useKeyProblem } from '#src/accounts/login/use-key-problem.ts';
import { useUncoverPage } from '#src/core/sync/page-cover.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { SignInButton } from '#src/shell/ui/inputs/sign-in-button.tsx';
import { useCommunityList } from '#src/community/sync/list/use-community-list.ts';
import { ThresholdPage } from './threshold-page.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'lockedList.title', defaultMessage: 'Your chats are locked' },
  unable: {
    id: 'lockedList.unable',
    defaultMessage:
      'Everything here is encrypted, and your browser extension can’t decrypt (NIP-44). Update it or use another one, then reload this page. Or sign in with your secret key.',
  },
  refused: {
    id: 'lockedList.refused',
    defaultMessage:
      'The list of your communities couldn’t be opened. If your signer asks about it, approve it there, then try again.',
  },
  reload: { id: 'lockedList.reload', defaultMessage: 'Reload' },
  otherWay: { id: 'lockedList.otherWay', defaultMessage: 'Sign in another way' },
});

/** Shown if the account's community list can't be decrypted, because of its signer or because the key can't be read. */
export function LockedListPage() {
  const { formatMessage } = useAppIntl();
  const isAble = useCurrentUser().user?.signer.nip44 !== undefined;
  const { isFetching, refetch } = useCommunityList();
  const { data: keyProblem, refetch: readKey } = useKeyProblem();
  useUncoverPage(true);
  const retry = () => {
    void readKey();
    void refetch();
  };
  return (
    <ThresholdPage title={formatMessage(MESSAGES.title)}>
      <p role="alert" className="text-balance">
        {keyProblem ?? formatMessage(isAble ? MESSAGES.refused : MESSAGES.unable)}
      </p>
      <div className="mt-8 grid w-full gap-2.5">
        <Button
          variant="primary"
          size="large"
          disabled={isFetching}
          onClick={() => (isAble ? retry() : location.reload())}
        >
          {formatMessage(isAble ? COMMON_MESSAGES.retry : MESSAGES.reload)}
        </Button>
        <SignInButton variant="ghost" size="small">
          {formatMessage(MESSAGES.otherWay)}
        </SignInButton>
      </div>
    </ThresholdPage>
  );
}
