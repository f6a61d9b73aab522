import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { AvatarInitial } from '#src/shell/ui/people/avatar-initial.tsx';
import { getAvatarShape } from '#src/shell/ui/people/avatar-shape.ts';
import { Avatar, AvatarFallback, AvatarImage } from '#src/shell/ui/people/avatar.tsx';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';

/** Those whom an action is about. */
export const TargetList = ({ targets }: { readonly targets: readonly Pubkey[] }) => (
  <ul className="grid max-h-40 gap-1 overflow-y-auto">
    {targets.map((pubkey) => (
      <li key={pubkey}>
        <BanTargetRow pubkey={pubkey} />
      </li>
    ))}
  </ul>
);

export function BanTargetRow({ pubkey }: { readonly pubkey: Pubkey }) {
  const { data } = useAuthor(pubkey);
  const name = useDisplayName(pubkey, data?.metadata);
  return (
    <div className="flex items-center gap-2 rounded-sm bg-wash-1 px-2 py-1.5">
      <Avatar shape={getAvatarShape(data?.metadata)} className="size-6">
        <AvatarImage src={data?.metadata?.picture} imeta={data?.imeta?.picture} />
        <AvatarFallback className="text-2xs">
          <AvatarInitial name={name} pubkey={pubkey} />
        </AvatarFallback>
      </Avatar>
      <span className="min-w-0 truncate">
        <UserName pubkey={pubkey} name={name} />
      </span>
    </div>
  );
}
