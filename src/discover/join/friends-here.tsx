import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import type { InviteBundle } from '#src/community/protocol/invites/types.ts';
import { useFriendsThere } from './use-friends-there.ts';

const MESSAGES = messageDescriptorMap({
  friendCount: {
    id: 'invitesPage.friendCount',
    defaultMessage: '{count, plural, one {# friend is here} other {# friends are here}}',
  },
  one: { id: 'invitesPage.friendsHere.one', defaultMessage: '{a} is here' },
  two: { id: 'invitesPage.friendsHere.two', defaultMessage: '{a} and {b} are here' },
  three: { id: 'invitesPage.friendsHere.three', defaultMessage: '{a}, {b} and {c} are here' },
  twoAndRest: {
    id: 'invitesPage.friendsHere.twoAndRest',
    defaultMessage: '{a}, {b} and {rest, plural, one {# other} other {# others}} are here',
  },
});

const MAX_AVATARS = 4;
const MAX_NAMES = 3;

/** Friends who are already in the community. */
export function FriendsHere({ bundle }: { readonly bundle: InviteBundle }) {
  const { formatMessage } = useAppIntl();
  const friends = useFriendsThere(bundle);
  if (friends.length === 0) return null;
  const [a, b, c] = friends.map((pubkey) => <UserName key={pubkey} pubkey={pubkey} />);
  const { one, three, two, twoAndRest } = MESSAGES;
  const sentence = friends.length > MAX_NAMES ? twoAndRest : [one, two, three][friends.length - 1]!;
  return (
    <div className="mt-3 flex items-center gap-2 text-sm text-muted-foreground">
      <span className="flex -space-x-2">
        {friends.slice(0, MAX_AVATARS).map((pubkey) => (
          <PersonAvatar key={pubkey} pubkey={pubkey} className="size-6 ring-2 ring-background" />
        ))}
      </span>
      <span className="sm:hidden">{formatMessage(MESSAGES.friendCount, { count: friends.length })}</span>
      <span className="max-sm:hidden">{formatMessage(sentence, { a, b, c, rest: friends.length - 2 })}</span>
    </div>
  );
}
