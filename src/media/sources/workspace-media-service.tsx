import { useContext, useEffect } from 'react';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { startWorkspaceMedia } from './workspace-media.ts';

export function WorkspaceMedia(): null {
  const signer = useContext(CurrentUserContext).user?.signer;
  useEffect(() => (signer ? startWorkspaceMedia(signer) : undefined), [signer]);
  return null;
}
