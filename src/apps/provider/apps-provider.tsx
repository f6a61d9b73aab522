import { useEffect, useState, type ReactNode } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { AppsContext, type ActiveMiniApp, type MiniApps } from '#src/chat/timeline/room/apps-context.ts';
import { AppStageContext, type OfferPlace } from '#src/chat/timeline/room/stage-contexts.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { hasAgreedTo } from './agreed-chats.ts';
import { sharedSessionId } from './shared-session.ts';

const OngoingApp = lazyPart('elsewhere', async () => (await import('./ongoing-app.tsx')).OngoingApp);

export interface HeldApps {
  readonly activeApp?: ActiveMiniApp | undefined;
  /** Waits for the user's consent. The running app continues meanwhile. */
  readonly asked?: ActiveMiniApp | undefined;
}

const NONE: HeldApps = {};

/**
 * Holds the one mini-app that can run on this device, which continues when the user opens other pages. No code for apps
 * is loaded before the first one starts.
 */
export function AppsProvider({ children }: { readonly children: ReactNode }) {
  const self = useCurrentUser().user?.pubkey;
  const pubkey = self ?? '';
  const [held, setHeld] = useState(NONE);
  const [places, setPlaces] = useState<readonly HTMLElement[]>([]);
  const { activeApp, asked } = held;
  const launchApp: MiniApps['launchApp'] = (scope, app, sessionId) => {
    const next = { scope, app, sessionId: sessionId ?? sharedSessionId(scope, app, self) };
    setHeld(hasAgreedTo(pubkey, scope) ? { activeApp: next } : { activeApp, asked: next });
  };
  const registerAppStageSlot: OfferPlace = (place) => {
    setPlaces((others) => [...others, place]);
    return () => setPlaces((others) => others.filter((each) => each !== place));
  };
  // The app belongs to the previous account.
  useEffect(() => () => setHeld(NONE), [pubkey]);
  return (
    <AppsContext value={{ activeApp, launchApp }}>
      <AppStageContext value={{ scope: activeApp?.scope, registerAppStageSlot }}>
        {children}
        {(activeApp ?? asked) && (
          <AskedPart onFailure={() => setHeld(NONE)}>
            <OngoingApp held={held} places={places} onChange={setHeld} />
          </AskedPart>
        )}
      </AppStageContext>
    </AppsContext>
  );
}
