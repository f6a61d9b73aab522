import type { ReactNode } from 'react';
import { useFollowList } from '#src/accounts/lists/follows/use-follow-list.ts';
import { MuteListProvider } from '#src/accounts/lists/mutes/mute-list-provider.tsx';
import { FollowedPeopleContext } from '#src/chat/composer/complete/followed-people.ts';

const NOBODY: readonly string[] = [];

/** Whom the signed-in account blocks and follows, for everything that shows people. */
export const AccountPeople = ({ children }: { readonly children: ReactNode }) => (
  <MuteListProvider>
    <FollowedPeople>{children}</FollowedPeople>
  </MuteListProvider>
);

const FollowedPeople = ({ children }: { readonly children: ReactNode }) => (
  <FollowedPeopleContext value={useFollowList().data?.pubkeys ?? NOBODY}>{children}</FollowedPeopleContext>
);
