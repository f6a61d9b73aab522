'use no memo';

import { useAuthor } from '#src/core/profiles/use-author.ts';
import { AvatarInitial } from '#src/shell/ui/people/avatar-initial.tsx';
import { getAvatarShape } from '#src/shell/ui/people/avatar-shape.ts';
import { Avatar, AvatarFallback, AvatarImage } from '#src/shell/ui/people/avatar.tsx';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';

export interface PersonAvatarProps {
  readonly pubkey: string;
  readonly className: string;
  /** Gives the avatar an accessible name. For avatars without a name beside them. */
  readonly withName?: boolean;
}

/** A person's small avatar. */
export function PersonAvatar({ pubkey, className, withName = false }: PersonAvatarProps) {
  const { data } = useAuthor(pubkey);
  const name = useDisplayName(pubkey, data?.metadata);
  const naming = withName ? { role: 'img', 'aria-label': name, 'data-tip': name } : { 'aria-hidden': true };
  return (
    <Avatar shape={getAvatarShape(data?.metadata)} className={className} {...naming}>
      <AvatarImage pubkey={pubkey} src={data?.metadata?.picture} imeta={data?.imeta?.picture} />
      <AvatarFallback>
        <AvatarInitial name={name} pubkey={pubkey} />
      </AvatarFallback>
    </Avatar>
  );
}
