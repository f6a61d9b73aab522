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

/** The start page doesn't load the `page` wave, which would report when it is complete. */
const START_PAGE_MS = 2_000;

/** Notifies about new versions, whether or not the user is signed in. */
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
