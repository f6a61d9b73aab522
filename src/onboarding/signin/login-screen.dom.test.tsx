import { IDBFactory } from 'fake-indexeddb';
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { getLogins, loadLogins, readStoredLogins, storeLogins } from '#src/accounts/login/logins.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import { installPhoneShell } from '#src/core/native/scripted-phone-shell.ts';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { startRemoteSigner, type RemoteSigner } from '../../../test/network/remote-signer.ts';
import { LearnSignerRelays } from './learn-signer-relays.ts';
import { LoginScreen } from './login-screen.tsx';

const key = generateSecretKey();
const nsec = nsecEncode(key);
const INCOMPLETE = "That doesn't look like a complete secret key. Check you copied the whole nsec.";
const OTHER = 'Enter a secret key starting with nsec1, or a bunker:// URI.';

let root: Root;
let relay: TestRelay;
let signer: RemoteSigner;
const onLogin = vi.fn<() => void>();
const onClose = vi.fn<() => void>();

const draw = (isOpen: boolean, onSignupClick?: () => void) =>
  act(async () => {
    root.render(
      <AppContext value={settingsOf({ appRelays: [relay.url] })}>
        <LoginScreen isOpen={isOpen} onClose={onClose} onLogin={onLogin} onSignupClick={onSignupClick} />
      </AppContext>,
    );
  });
const find = <Result extends HTMLElement>(selector: string, name?: string): Result => {
  const found = [...document.querySelectorAll<Result>(selector)].find(
    (element) => name === undefined || (element.getAttribute('aria-label') ?? element.textContent) === name,
  );
  if (!found) throw new Error(`no ${selector} ${name} in: ${document.body.textContent}`);
  return found;
};
const press = (name: string) => act(async () => find('button', name).click());
const errorText = () => document.querySelector('[role=alert]')?.textContent;

async function submit(text: string) {
  const input = find<HTMLInputElement>('input[type=password]');
  await act(async () => {
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(input, text);
    input.dispatchEvent(new Event('input', { bubbles: true }));
  });
  await act(async () => find<HTMLFormElement>('form').requestSubmit());
}
async function choose(option: string) {
  const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true });
  await act(async () => find('button', 'More login options').dispatchEvent(enter));
  await act(async () => find('[role=menuitem]', option).click());
}
const expectSignedInAs = async (pubkey: string) => {
  await act(async () => vi.waitFor(() => expect(onClose).toHaveBeenCalledOnce()));
  expect(onLogin).toHaveBeenCalledOnce();
  expect(getLogins().map((login) => login.pubkey)).toEqual([pubkey]);
};

beforeEach(async () => {
  vi.stubGlobal('indexedDB', new IDBFactory());
  vi.stubGlobal('WebSocket', WebSocket);
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')));
  await storeLogins([]);
  await loadLogins();
  relay = await startTestRelay();
  signer = startRemoteSigner([relay.url], key);
  await signer.ready;
  root = createRoot(document.createElement('div'));
  await draw(true);
});
afterEach(async () => {
  act(() => root.unmount());
  await signer.close();
  await relay.close();
  vi.unstubAllGlobals();
  vi.clearAllMocks();
});

test.each([
  ['a key without its last character', nsec.slice(0, -1), INCOMPLETE],
  ['a key with a capital letter', nsec.replace(/.$/, 'Q'), INCOMPLETE],
  ['a public key', 'npub1abc', OTHER],
  [
    'a key with a wrong character',
    nsec.replace(/.$/, nsec.endsWith('q') ? 'p' : 'q'),
    /^Failed to login with this key/,
  ],
  ['a signer without relays', `bunker://${'a'.repeat(64)}`, 'Failed to connect. Check the bunker URI.'],
])('%s is rejected with a reason, and the form stays usable', async (_, text, reason) => {
  await submit(text);
  expect(errorText()).toMatch(reason);
  await submit(` ${nsec} `);
  await expectSignedInAs(getPublicKey(key));
});

test.each([
  ['only white space', ' \n', 'Could not read file content.'],
  ['a public key', 'npub1abc', 'File does not contain a valid secret key.'],
])('a file with %s is rejected, and a file with the secret key logs in', async (_, content, reason) => {
  const chooseFile = async (text: string) => {
    const input = find<HTMLInputElement>('input[type=file]');
    Object.defineProperty(input, 'files', { value: [new File([text], 'key.txt')], configurable: true });
    await act(async () => input.dispatchEvent(new Event('change', { bubbles: true })));
  };
  await chooseFile(content);
  await act(async () => vi.waitFor(() => expect(errorText()).toBe(reason)));
  await chooseFile(`${nsec}\n`);
  await expectSignedInAs(getPublicKey(key));
});

describe('a remote signer', () => {
  test('logs in by its own link, and is asked for its relays once, later', async () => {
    const asked = () => signer.requests.map(({ method }) => method);
    const storedData = async () => (await readStoredLogins())[0]?.data;
    const data = { bunkerPubkey: signer.signerPubkey, relays: [relay.url] };
    await submit(signer.link);
    await expectSignedInAs(signer.pubkey);
    expect(asked()).toEqual(['connect', 'get_public_key']);
    expect(await storedData()).toMatchObject({ ...data, lacksSignerRelays: true });
    for (const page of ['first', 'second']) {
      await act(async () => root.render(<LearnSignerRelays key={page} />));
      await vi.waitFor(async () => expect(await storedData()).toMatchObject({ ...data, lacksSignerRelays: false }));
      await act(loadLogins);
    }
    expect(asked().slice(2)).toEqual(['get_relays']);
  });

  test('that answers after the login screen was closed does not log in', async () => {
    signer.script({ delayMs: 100 });
    await submit(signer.link);
    await vi.waitFor(() => expect(signer.requests).toHaveLength(1));
    await draw(false);
    await new Promise((resolve) => setTimeout(resolve, 400));
    expect([getLogins(), onLogin.mock.calls]).toEqual([[], []]);
  });

  test('logs in by the link on the screen, but not with a wrong secret', async () => {
    await choose('Connect remote signer');
    const link = find<HTMLInputElement>('input', 'Signer connect link').value;
    expect(link).toMatch(/&perms=nip44_encrypt%2Cnip44_decrypt[^&]*%2Csign_event%3A10009$/);
    // One from the signer, and one from the screen.
    await vi.waitFor(() => expect(relay.received.filter(([type]) => type === 'REQ')).toHaveLength(2));
    const stranger = startRemoteSigner([relay.url]);
    await act(async () => stranger.accept(link.replace(/secret=\w+/, 'secret=guessed')));
    await act(async () => signer.accept(link));
    await expectSignedInAs(signer.pubkey);
    await stranger.close();
  });

  test('whose answer may have been lost can still be used: the screen says how when the user returns to it', async () => {
    await choose('Connect remote signer');
    const hint = 'Has your app already approved? Go back and paste its bunker:// link.';
    expect(document.body.textContent).not.toContain(hint);
    await act(async () => document.dispatchEvent(new Event('visibilitychange')));
    expect(document.body.textContent).toContain(hint);
  });

  test('that answers after Back was pressed does not log in', async () => {
    await choose('Connect remote signer');
    const link = find<HTMLInputElement>('input', 'Signer connect link').value;
    await press('Back');
    await signer.accept(link);
    await new Promise((resolve) => setTimeout(resolve, 200));
    expect(getLogins()).toEqual([]);
    await submit(nsec);
    await expectSignedInAs(getPublicKey(key));
  });
});

test('a full device storage is not reported as a wrong key', async () => {
  const refuse = vi.fn<Storage['setItem']>(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  vi.stubGlobal('localStorage', { getItem: () => '[]', setItem: refuse });
  await submit(nsec);
  await act(async () => vi.waitFor(() => expect(refuse).toHaveBeenCalledWith('ostrel:login', expect.anything())));
  expect(errorText()).toContain('This device did not keep your login.');
});

test('if accounts can be created, the login screen offers that first', async () => {
  const onSignupClick = vi.fn<() => void>();
  await draw(true, onSignupClick);
  expect(find('h2').textContent).toBe('join ostrel');
  await press('Create account');
  expect([onClose.mock.calls.length, onSignupClick.mock.calls.length]).toEqual([1, 1]);
});

test('a browser extension logs in; its refusal is shown, and an answer after closing is ignored', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const getPublicKeyOf = vi.fn<() => Promise<string>>().mockResolvedValue(getPublicKey(key));
  vi.stubGlobal('nostr', { getPublicKey: getPublicKeyOf });
  await draw(true, () => {}); // The screen sees it when it renders again.
  let approve: (pubkey: string) => void = () => {};
  getPublicKeyOf.mockReturnValueOnce(new Promise((resolve) => (approve = resolve)));
  await press('Log in with Extension');
  await draw(false);
  await act(async () => approve(getPublicKey(key)));
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect([getLogins(), onLogin.mock.calls]).toEqual([[], []]);

  await draw(true, () => {});
  getPublicKeyOf.mockRejectedValueOnce(new Error('User rejected'));
  await press('Log in with Extension');
  expect(errorText()).toBe('User rejected');
  await press('Log in with Extension');
  await expectSignedInAs(getPublicKey(key));
});

test('an installed signer app logs in on an Android phone', async () => {
  await draw(false);
  const app = { packageName: 'com.example.signer', name: 'Keeper' };
  const phone = installPhoneShell('android', {
    NostrSignerPlugin: {
      getInstalledSignerApps: () => ({ apps: [app] }),
      setPackageName: () => {},
      getPublicKey: () => ({ pubkey: getPublicKey(key) }),
    },
  });
  await draw(true);
  await press('Log in with Keeper');
  await expectSignedInAs(getPublicKey(key));
  expect(getLogins()[0]).toMatchObject({ type: 'x-android-signer', data: { packageName: app.packageName } });
  phone.remove();
});
