import type { Pubkey } from '#src/core/contracts/ids.ts';
import { RowBlocks } from '#src/shell/ui/row-blocks.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';

/** The members affected by an action. */
export const TargetList = ({ targets }: { readonly targets: readonly Pubkey[] }) => (
  // The height cuts a row in half, to show that there are more.
  <div className="max-h-45 overflow-y-auto">
    <RowBlocks items={targets} rowHeight="2.5rem">
      {(pubkey) => (
        <li key={pubkey} className="h-10 pb-1">
          <BanTargetRow pubkey={pubkey} />
        </li>
      )}
    </RowBlocks>
  </div>
);

function BanTargetRow({ pubkey }: { readonly pubkey: Pubkey }) {
  return (
    <div className="flex items-center gap-2 rounded-sm bg-wash px-2 py-1.5">
      <PersonAvatar pubkey={pubkey} className="size-6" />
      <span className="min-w-0 truncate">
        <UserName pubkey={pubkey} />
      </span>
    </div>
  );
}
