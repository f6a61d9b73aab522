import { useUncoverPage } from '#src/core/sync/page-cover.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import { AddDialog } from './add-dialog.tsx';

/** The page of a workspace invite, for links that are opened outside of a message. */
export function WorkspaceInvitePage() {
  const { pathname, search } = useLocation();
  const navigate = useNavigate();
  useUncoverPage(true);
  // After joining, the form immediately navigates on to the workspace.
  const close = () => void navigate('/', { replace: true });
  return <AddDialog link={window.location.origin + pathname + search} onClose={close} />;
}
