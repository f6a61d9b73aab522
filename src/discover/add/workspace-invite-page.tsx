import { useUncoverPage } from '#src/core/sync/page-cover.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import { AddDialog } from './add-dialog.tsx';

/** The page behind an invite to a workspace, for whoever opens its link outside of a message. */
export function WorkspaceInvitePage() {
  const { pathname, search } = useLocation();
  const navigate = useNavigate();
  useUncoverPage(true);
  // Whoever is let in goes on from the start at once.
  const close = () => void navigate('/', { replace: true });
  return <AddDialog link={window.location.origin + pathname + search} onClose={close} />;
}
