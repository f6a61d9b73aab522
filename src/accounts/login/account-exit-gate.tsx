import { Suspense } from 'react';
import { useExitLog } from '#src/shell/ui/brand/exit-log.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { OptionalPart } from '#src/shell/ui/parts/optional-part.tsx';

/** Preload it where people leave: it shows from the first moment of an exit. */
export const AccountExitScreen = lazyPart(
  'page',
  async () => (await import('./account-exit-screen.tsx')).AccountExitScreen,
);

/** Covers the program from the moment an account is left until the page starts again. Stands once near the root. */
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
