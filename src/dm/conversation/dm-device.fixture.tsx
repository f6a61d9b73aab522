// For tests: a device with an open private conversation and all services of the account.
import { useState } from 'react';
import { AppContext } from '#src/core/config/app-context.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { LOGIN_KEY } from '#src/core/names/storage-keys.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { startSync } from '#src/core/sync/sync-scheduler.ts';
import { WireSync } from '#src/core/wire/wire-sync.tsx';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { NsecSigner } from '#src/accounts/signers/secret-key-signer.ts';
import { ReadStateProvider } from '#src/accounts/read-marks/read-state-provider.tsx';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { DmServices } from '../dm-services.tsx';
import { StartedConversationsProvider } from '../index/started-conversations-provider.tsx';
import type { Dm17Conversation, Dm17Conversations, DmConversationKey } from '../types.ts';
import type { Person } from '../person.fixture.ts';
import { useDm17Conversation } from './use-dm17-conversation.ts';
import { useDm17Conversations } from './use-dm17-conversations.ts';

interface DeviceSetup {
  readonly person: Pick<Person, 'pubkey' | 'secretKey'>;
  readonly relays: readonly RelayUrl[];
  /** The key is held by a browser extension. */
  readonly isKeyOutside?: boolean;
}

export interface Device<Screen> {
  readonly screen: Screen;
  readonly close: Release;
}

interface DmScreen extends Dm17Conversation {
  readonly list: Dm17Conversations;
}

export interface DmDevice extends Device<DmScreen> {
  /** The messages of every render. */
  readonly drawn: readonly (readonly string[])[];
}

export function openDmDevice(setup: DeviceSetup & { readonly conversation: DmConversationKey }): DmDevice {
  const drawn: string[][] = [];
  const device = openDevice(setup, () => {
    const screen = { ...useDm17Conversation(setup.conversation), list: useDm17Conversations({ interactive: true }) };
    drawn.push(screen.messages.map(({ content }) => content));
    return screen;
  });
  return Object.assign(device, { drawn });
}

/** A device that opens the list of private messages when `viewList` is called. */
export const openListDevice = (setup: DeviceSetup) =>
  openDevice(setup, () => {
    const [interactive, setInteractive] = useState(false);
    return { ...useDm17Conversations({ interactive }), viewList: () => setInteractive(true) };
  });

/** `useScreen` is the hook that the open page calls. */
export function openDevice<Screen>(
  { isKeyOutside = false, person, relays }: DeviceSetup,
  useScreen: () => Screen,
): Device<Screen> {
  signIn({ pubkey: person.pubkey, sk: person.secretKey });
  if (isKeyOutside) {
    const login = { id: 'a', type: 'extension', pubkey: person.pubkey, data: null };
    localStorage.setItem(LOGIN_KEY, JSON.stringify([login]));
    Object.assign(globalThis, { nostr: new NsecSigner(person.secretKey) });
  }
  const settings = settingsOf({ appRelays: relays });
  const stopSync = startSync();
  let screen: Screen | undefined;

  function Page() {
    screen = useScreen();
    return null;
  }
  function SignedIn() {
    return (
      <CurrentUserContext value={useCurrentUser()}>
        <ReadStateProvider>
          <StartedConversationsProvider>
            <WireSync />
            <DmServices />
            <Page />
          </StartedConversationsProvider>
        </ReadStateProvider>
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
