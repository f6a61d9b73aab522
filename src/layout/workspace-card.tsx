import { useState } from 'react';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import type { WorkspaceCardProps } from '#src/chat/render/cards/place-cards.ts';
import { WorkspaceInviteCard } from '#src/groups/cards/workspace-invite-card.tsx';

const AddDialog = lazyPart('elsewhere', async () => (await import('#src/discover/add/add-dialog.tsx')).AddDialog);

/** An invite to a workspace. If it has terms, the dialog for adding places asks the user to accept them. */
export function WorkspaceCard(props: WorkspaceCardProps) {
  const [hasTerms, setHasTerms] = useState(false);
  const close = () => setHasTerms(false);
  return (
    <>
      <WorkspaceInviteCard {...props} onTerms={() => setHasTerms(true)} />
      {hasTerms && (
        <AskedPart onFailure={close}>
          <AddDialog link={props.url} onClose={close} />
        </AskedPart>
      )}
    </>
  );
}
