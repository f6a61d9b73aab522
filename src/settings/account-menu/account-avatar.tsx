'use no memo';

import type { LoggedInAccount } from '#src/accounts/login/use-logged-in-accounts.ts';
import { AvatarInitial } from '#src/shell/ui/people/avatar-initial.tsx';
import { getAvatarShape } from '#src/shell/ui/people/avatar-shape.ts';
import { Avatar, AvatarFallback, AvatarImage } from '#src/shell/ui/people/avatar.tsx';
import { profileDisplayName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';

interface AccountProps {
  readonly account: LoggedInAccount;
}

/** The name in the account's profile, not the one that it has in the surrounding community. */
export const AccountName = ({ account: { pubkey, metadata, event } }: AccountProps) => (
  <UserName pubkey={pubkey} name={profileDisplayName(metadata, pubkey)} tags={event?.tags} />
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
