import { Suspense } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { isAndroid } from '#src/core/config/platform.ts';
import { getDesktopShell } from '#src/core/desktop/desktop-shell.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { OptionalPart } from '#src/shell/ui/parts/optional-part.tsx';
import { useIsPageComplete } from '#src/shell/ui/parts/page-wave.ts';

const VersionCheck = lazyPart(
  'elsewhere',
  async () => (await import('#src/shell/updates/version-check.tsx')).VersionCheck,
);
const DesktopUpdateToast = lazyPart(
  'elsewhere',
  async () => (await import('#src/shell/updates/desktop-update-toast.tsx')).DesktopUpdateToast,
);
const AndroidUpdateGate = lazyPart(
  'elsewhere',
  async () => (await import('#src/shell/updates/android-update-gate.tsx')).AndroidUpdateGate,
);

/** The start page has no wave `page` that would say when it is complete. */
const START_PAGE_MS = 2_000;

/** Tells of new versions, whether or not somebody is signed in. */
export function UpdateNotices() {
  const isSignedOut = useCurrentUser().user === undefined;
  const isStartPageIdle = useDelayedFlag(isSignedOut, START_PAGE_MS);
  const isComplete = useIsPageComplete();
  return (
    (isComplete || isStartPageIdle) && (
      <OptionalPart>
        <Suspense>
          <VersionCheck />
          {getDesktopShell() && <DesktopUpdateToast />}
          {isAndroid() && <AndroidUpdateGate />}
        </Suspense>
      </OptionalPart>
    )
  );
}
