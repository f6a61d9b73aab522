import { UserRound, UserRoundSearch } from 'lucide-react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { shortNpub, toHexPubkey } from '#src/core/nostr/nip19.ts';
import { parseNip05, type Nip05 } from '#src/core/profiles/nip05.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useBackOrHome } from '#src/shell/routes/navigation.ts';
import { Link, usePageId } from '#src/shell/routes/router.tsx';
import { buttonClass } from '#src/shell/ui/inputs/button.tsx';
import { DetailPage } from '#src/shell/ui/panes/detail-page.tsx';
import { NotFound } from '#src/shell/ui/status/not-found.tsx';
import { isAnonymousName, useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { JoinButton } from '#src/discover/join/join-button.tsx';
import { NoticePage } from '#src/discover/join/notice-page.tsx';
import { useNip05Resolve } from '../data/use-nip05-resolve.ts';
import { useIsUserBlocked } from '../data/use-is-user-blocked.ts';
import { UnavailableProfile } from '../unavailable-profile.tsx';
import { ProfileDialog } from '../view/profile-dialog.tsx';

const MESSAGES = messageDescriptorMap({
  pitch: {
    id: 'userPage.pitch',
    defaultMessage:
      'OSTREL is end-to-end encrypted messaging on Nostr. Create an account or sign in and this conversation is waiting for you.',
  },
  lookingUp: { id: 'userPage.lookingUp', defaultMessage: 'Looking up {address}…' },
  noSuchPerson: { id: 'userPage.noSuchPerson', defaultMessage: 'No such person' },
  unreachable: { id: 'userPage.unreachable', defaultMessage: 'Couldn’t reach {domain} to look up {address}.' },
  notFound: { id: 'userPage.notFound', defaultMessage: '{address} isn’t a Nostr account we could find.' },
  backToBase: { id: 'notFound.backToBase', defaultMessage: 'Back to base' },
});

/** The page for links to a user, by public key or NIP-05 address. */
export function UserPage() {
  const person = usePageId();
  const pubkey = toHexPubkey(person);
  const address = pubkey ? undefined : parseNip05(person);
  const { data, isPending, isError } = useNip05Resolve(address);
  const found = pubkey ?? data;
  if (found) return <PersonPage pubkey={found} address={address?.display} />;
  if (!address) return <NotFound />;
  return <AddressPage {...{ address, isPending, isError }} />;
}

interface PersonPageProps {
  readonly pubkey: Pubkey;
  /** The address with which the user was found. */
  readonly address: string | undefined;
}

function PersonPage({ pubkey, address }: PersonPageProps) {
  const back = useBackOrHome();
  const isSignedIn = useCurrentUser().user !== undefined;
  const isBlocked = useIsUserBlocked(pubkey);
  const { data } = useAuthor(pubkey);
  const displayName = useDisplayName(pubkey, data?.metadata);
  const name = isAnonymousName(displayName) ? (address ?? shortNpub(pubkey)) : displayName;
  if (isBlocked && !isSignedIn) return <UnavailableProfile />;
  return (
    <DetailPage
      title={name}
      icon={<UserRound aria-hidden className="size-5" />}
      overlay={isSignedIn && <ProfileDialog pubkey={pubkey} onClose={back} />}
    >
      {!isSignedIn && <Invitation {...{ pubkey, name }} about={data?.metadata?.about} />}
    </DetailPage>
  );
}

interface InvitationProps {
  readonly pubkey: Pubkey;
  readonly name: string;
  readonly about: string | undefined;
}

function Invitation({ pubkey, name, about }: InvitationProps) {
  const { formatMessage } = useAppIntl();
  return (
    <div className="mx-auto grid max-w-96 justify-items-center gap-4 py-10 text-center">
      <PersonAvatar pubkey={pubkey} className="size-28" />
      <h2 className="text-xl font-semibold text-balance">
        <AppMessage
          id="userPage.chatWith"
          defaultMessage="Chat with <name>{displayName}</name> on OSTREL"
          values={{ displayName: name, name: (parts) => <span className="wrap-anywhere">{parts}</span> }}
        />
      </h2>
      {about && <p className="line-clamp-3 wrap-anywhere whitespace-pre-line">{about}</p>}
      <p className="text-balance text-muted-foreground">{formatMessage(MESSAGES.pitch)}</p>
      <JoinButton size="large" />
    </div>
  );
}

interface AddressPageProps {
  readonly address: Nip05;
  readonly isPending: boolean;
  readonly isError: boolean;
}

function AddressPage({ address: { display, domain }, isPending, isError }: AddressPageProps) {
  const { formatMessage } = useAppIntl();
  const text = isError ? MESSAGES.unreachable : MESSAGES.notFound;
  return (
    <DetailPage title={display}>
      {isPending ? (
        <p role="status" className="flex items-center justify-center gap-2 py-10">
          <Spinner className="size-4" />
          {formatMessage(MESSAGES.lookingUp, { address: display })}
        </p>
      ) : (
        <NoticePage
          icon={<UserRoundSearch />}
          title={formatMessage(MESSAGES.noSuchPerson)}
          text={formatMessage(text, { domain, address: display })}
        >
          <Link to="/" className={buttonClass({ variant: 'primary' })}>
            {formatMessage(MESSAGES.backToBase)}
          </Link>
        </NoticePage>
      )}
    </DetailPage>
  );
}
