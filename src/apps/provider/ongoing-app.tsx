import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { chatScopeKey } from '#src/chat/timeline/room/chat-scope.ts';
import { agreeTo } from './agreed-chats.ts';
import { AppStage } from './app-stage.tsx';
import type { HeldApps } from './apps-provider.tsx';
import { FirstStartDialog } from './first-start-dialog.tsx';

interface OngoingAppProps {
  readonly held: HeldApps;
  /** The elements for the app on pages that show its conversation. */
  readonly places: readonly HTMLElement[];
  readonly onChange: (next: HeldApps) => void;
}

/** The running app, and the question before the first app of a conversation. */
export function OngoingApp({ held: { activeApp, asked }, places, onChange }: OngoingAppProps) {
  const pubkey = useCurrentUser().user?.pubkey ?? '';
  return (
    <>
      {activeApp && (
        <AppStage
          // Another session is mounted anew; the same one only gets new props.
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
