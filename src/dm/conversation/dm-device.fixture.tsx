// For tests: a device on which somebody has a private conversation open, with everything that runs for the account.
import { AppContext } from '#src/core/config/app-context.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { startSync } from '#src/core/sync/sync-scheduler.ts';
import { WireSync } from '#src/core/wire/wire-sync.tsx';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { DmServices } from '../dm-services.tsx';
import { StartedConversationsProvider } from '../index/started-conversations-provider.tsx';
import type { Dm17Conversation, Dm17Conversations, DmConversationKey } from '../types.ts';
import type { Person } from '../person.fixture.ts';
import { useDm17Conversation } from './use-dm17-conversation.ts';
import { useDm17Conversations } from './use-dm17-conversations.ts';

interface DmScreen extends Dm17Conversation {
  readonly list: Dm17Conversations;
}

export interface DmDevice {
  readonly screen: DmScreen;
  /** The messages of every draw. */
  readonly drawn: readonly (readonly string[])[];
  readonly close: Release;
}

interface DeviceSetup {
  readonly person: Pick<Person, 'pubkey' | 'secretKey'>;
  readonly relays: readonly RelayUrl[];
  readonly conversation: DmConversationKey;
}

export function openDmDevice({ conversation, person, relays }: DeviceSetup): DmDevice {
  signIn({ pubkey: person.pubkey, sk: person.secretKey });
  const settings = settingsOf({ appRelays: relays });
  const stopSync = startSync();
  let screen: DmScreen | undefined;
  const drawn: string[][] = [];

  function Screen() {
    screen = { ...useDm17Conversation(conversation), list: useDm17Conversations({ interactive: true }) };
    drawn.push(screen.messages.map(({ content }) => content));
    return null;
  }
  function SignedIn() {
    return (
      <CurrentUserContext value={useCurrentUser()}>
        <StartedConversationsProvider>
          <WireSync />
          <DmServices />
          <Screen />
        </StartedConversationsProvider>
      </CurrentUserContext>
    );
  }
  const close = showScreen(
    <AppContext value={settings}>
      <SignedIn />
    </AppContext>,
  );
  markBootSettled();
  return {
    drawn,
    get screen() {
      if (!screen) throw new Error('The screen is not drawn yet');
      return screen;
    },
    close() {
      close();
      stopSync();
    },
  };
}
