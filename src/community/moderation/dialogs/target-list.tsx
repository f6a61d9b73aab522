import type { Pubkey } from '#src/core/contracts/ids.ts';
import { PersonFace } from '#src/chat/timeline/message/person-face.tsx';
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
  return (
    <div className="flex items-center gap-2 rounded-sm bg-wash px-2 py-1.5">
      <PersonFace pubkey={pubkey} className="size-6" />
      <span className="min-w-0 truncate">
        <UserName pubkey={pubkey} />
      </span>
    </div>
  );
}
