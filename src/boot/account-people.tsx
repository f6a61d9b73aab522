import type { ReactNode } from 'react';
import { useFollowList } from '#src/accounts/lists/follows/use-follow-list.ts';
import { MuteListProvider } from '#src/accounts/lists/mutes/mute-list-provider.tsx';
import { FollowedPeopleContext } from '#src/chat/composer/complete/followed-people.ts';
import { CustomEmojisContext } from '#src/personal/emoji/custom-emojis.ts';
import { useOwnCustomEmojis } from '#src/personal/emoji/own-custom-emojis.ts';

const NOBODY: readonly string[] = [];

/**
 * The people whom the signed-in account blocks and follows, and its custom emoji. Needed by everything that shows
 * people and their texts.
 */
export const AccountPeople = ({ children }: { readonly children: ReactNode }) => (
  <MuteListProvider>
    <FollowedPeople>
      <OwnEmojis>{children}</OwnEmojis>
    </FollowedPeople>
  </MuteListProvider>
);

const FollowedPeople = ({ children }: { readonly children: ReactNode }) => (
  <FollowedPeopleContext value={useFollowList().data?.pubkeys ?? NOBODY}>{children}</FollowedPeopleContext>
);

const OwnEmojis = ({ children }: { readonly children: ReactNode }) => (
  <CustomEmojisContext value={useOwnCustomEmojis()}>{children}</CustomEmojisContext>
);
