'use no memo';

import { AvatarInitial } from '#src/shell/ui/people/avatar-initial.tsx';
import { getAvatarShape } from '#src/shell/ui/people/avatar-shape.ts';
import { Avatar, AvatarFallback, AvatarImage } from '#src/shell/ui/people/avatar.tsx';
import { profileDisplayName, spokenName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import type { LoggedInAccount } from './use-logged-in-accounts.ts';

interface AccountProps {
  readonly account: LoggedInAccount;
}

/**
 * The name in the account's profile, not the one that it has in the surrounding community. `UserName` doesn't get the
 * public key, because it would request the profile from the active account's relays.
 */
export const AccountName = ({ account: { pubkey, metadata, event } }: AccountProps) => (
  <UserName name={spokenName(profileDisplayName(metadata, pubkey), pubkey)} tags={event?.tags} />
);

export function AccountAvatar({ account, className }: AccountProps & { readonly className: string }) {
  const { pubkey, metadata, imeta } = account;
  return (
    <Avatar shape={getAvatarShape(metadata)} className={className}>
      <AvatarImage src={metadata?.picture} imeta={imeta?.picture} />
      <AvatarFallback>
        <AvatarInitial name={profileDisplayName(metadata, pubkey)} pubkey={pubkey} />
      </AvatarFallback>
    </Avatar>
  );
}
