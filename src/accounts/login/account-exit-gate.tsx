import { Suspense } from 'react';
import { useExitLog } from '#src/shell/ui/brand/exit-log.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { OptionalPart } from '#src/shell/ui/parts/optional-part.tsx';

/** Preload it where users can log out or switch accounts, because it must be shown immediately. */
export const AccountExitScreen = lazyPart(
  'page',
  async () => (await import('./account-exit-screen.tsx')).AccountExitScreen,
);

/** Covers the app from when an account logs out or is switched until the page reloads. Render it once near the root. */
export function AccountExitGate() {
  const exit = useExitLog();
  return (
    exit && (
      <div className="fixed inset-0 z-100 bg-background">
        <OptionalPart>
          <Suspense>
            <AccountExitScreen {...exit} />
          </Suspense>
        </OptionalPart>
      </div>
    )
  );
}
