import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { chatScopeKey } from '#src/chat/timeline/room/chat-scope.ts';
import { agreeTo } from './agreed-chats.ts';
import { AppStage } from './app-stage.tsx';
import type { HeldApps } from './apps-provider.tsx';
import { FirstStartDialog } from './first-start-dialog.tsx';

interface OngoingAppProps {
  readonly held: HeldApps;
  /** Where its conversation is on the screen. */
  readonly places: readonly HTMLElement[];
  readonly onChange: (next: HeldApps) => void;
}

/** The app that runs, and the question before the first one of a conversation. */
export function OngoingApp({ held: { activeApp, asked }, places, onChange }: OngoingAppProps) {
  const pubkey = useCurrentUser().user?.pubkey ?? '';
  return (
    <>
      {activeApp && (
        <AppStage
          // Another session begins anew; the same one only hears of changes.
          key={`${chatScopeKey(activeApp.scope)}|${activeApp.sessionId}`}
          active={activeApp}
          places={places}
          onClose={() => onChange({ asked })}
        />
      )}
      {asked && (
        <FirstStartDialog
          app={asked.app}
          onCancel={() => onChange({ activeApp })}
          onAgree={() => {
            agreeTo(pubkey, asked.scope);
            onChange({ activeApp: asked });
          }}
        />
      )}
    </>
  );
}
