import { IDBFactory } from 'fake-indexeddb';
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { installPhoneShell } from '#src/core/native/scripted-phone-shell.ts';
import { startRemoteSigner } from '../../../test/network/remote-signer.ts';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { closeBunkerTransports } from '../signers/bunker-transports.ts';
import { Nip46Client } from '../signers/nip46-client.ts';
import { Nip46Transport } from '../signers/nip46-transport.ts';
import { isProperlySigned } from '../signers/signed-copy.ts';
import { SecretKeySigner } from '../signers/secret-key-signer.ts';
import { createExtensionLogin } from './create-extension-login.ts';
import { createUserSigner } from './create-signer.ts';
import { createNsecLogin, newLogin, type LoginRecord } from './login-record.ts';

/** An account with an external key, and what happens when its signer switches to another account. */
interface Account {
  readonly login: LoginRecord;
  switchSignerTo(key: Uint8Array): void;
}

const alice = generateSecretKey();
const mallory = generateSecretKey();
const bob = new SecretKeySigner(generateSecretKey());

let relay: TestRelay;
const releases: (() => unknown)[] = [];

beforeEach(async () => {
  vi.stubGlobal('indexedDB', new IDBFactory());
  vi.stubGlobal('WebSocket', WebSocket);
  relay = await startTestRelay();
});
afterEach(async () => {
  closeBunkerTransports();
  for (const release of releases.splice(0)) await release();
  await relay.close();
  vi.unstubAllGlobals();
});

function secretKeyAccount(): Account {
  let login = createNsecLogin(nsecEncode(alice));
  return {
    get login() {
      return login;
    },
    switchSignerTo: (key) => {
      login = { ...createNsecLogin(nsecEncode(key)), pubkey: getPublicKey(alice) as Pubkey };
    },
  };
}

async function extensionAccount(): Promise<Account> {
  vi.stubGlobal('nostr', new SecretKeySigner(alice));
  return {
    login: await createExtensionLogin(),
    switchSignerTo: (key) => vi.stubGlobal('nostr', new SecretKeySigner(key)),
  };
}

async function androidAccount(): Promise<Account> {
  let signer = new SecretKeySigner(alice);
  const phone = installPhoneShell('android', {
    NostrSignerPlugin: {
      setPackageName: () => {},
      getPublicKey: async () => ({ pubkey: await signer.getPublicKey() }),
    },
    SarvikSigner: {
      async request({ type, payload, pubkey }: { type: string; payload: string; pubkey: string }) {
        if (type === 'sign_event') {
          const event = await signer.signEvent(JSON.parse(payload) as EventTemplate);
          return { result: event.sig, event: JSON.stringify(event) };
        }
        const [method, action] = type.split('_') as ['nip04' | 'nip44', 'encrypt' | 'decrypt'];
        return { result: await signer[method][action](pubkey, payload) };
      },
    },
  });
  releases.push(phone.remove);
  return {
    login: newLogin({
      type: 'x-android-signer',
      pubkey: getPublicKey(alice) as Pubkey,
      data: { packageName: 'app.signer' },
    }),
    switchSignerTo: (key) => (signer = new SecretKeySigner(key)),
  };
}

/** `pasted`: the user gives the signer's link to the app. `scanned`: the signer gets the app's link. */
const remoteAccount = (direction: 'pasted' | 'scanned') => async (): Promise<Account> => {
  const remote = startRemoteSigner([relay.url], alice);
  await remote.ready;
  const transport = new Nip46Transport([relay.url]);
  releases.push(
    () => remote.close(),
    () => transport.close(),
  );
  const clientKey = generateSecretKey();
  const clientSigner = new SecretKeySigner(clientKey);
  let bunkerPubkey: string;
  let secret: string | undefined;
  if (direction === 'pasted') {
    const link = new URL(remote.link.replace('bunker:', 'http:'));
    bunkerPubkey = link.host;
    secret = link.searchParams.get('secret') ?? '';
  } else {
    const clientPubkey = getPublicKey(clientKey);
    const frames = transport.req([{ kinds: [24_133], '#p': [clientPubkey] }]);
    expect((await frames.next()).value).toContain('EOSE');
    await remote.accept(`nostrconnect://${clientPubkey}?relay=${encodeURIComponent(relay.url)}&secret=word`);
    const answer = (await frames.next()).value?.[2] as NostrEvent;
    bunkerPubkey = answer.pubkey;
    expect(JSON.parse(await clientSigner.nip44.decrypt(bunkerPubkey, answer.content))).toMatchObject({
      result: 'word',
    });
  }
  const client = new Nip46Client({ transport, bunkerPubkey, clientSigner });
  if (secret) await client.connect(secret);
  const pubkey = (await client.getPublicKey()) as Pubkey;
  const data = { bunkerPubkey, clientNsec: nsecEncode(clientKey), relays: [relay.url] };
  return {
    login: newLogin({ type: 'bunker', pubkey, data }),
    switchSignerTo: (key) => remote.script({ otherAccount: key }),
  };
};

test.each([
  ['a secret key', secretKeyAccount],
  ['a browser extension', extensionAccount],
  ['a signer app on Android', androidAccount],
  ['a remote signer connected by its own link', remoteAccount('pasted')],
  ['a remote signer connected by the app’s link', remoteAccount('scanned')],
])('%s signs, encrypts and decrypts, and is rejected if it answers for another account', async (_, open) => {
  const account = await open();
  const signer = createUserSigner(account.login);
  const template = { kind: 1, content: 'hello', tags: [['t', 'x']], created_at: 1_700_000_000 };

  const event = await signer.signEvent(template);
  expect(event).toMatchObject({ ...template, pubkey: getPublicKey(alice) });
  expect(isProperlySigned(event)).toBe(true);

  const bobPubkey = await bob.getPublicKey();
  for (const method of ['nip04', 'nip44'] as const) {
    const sent = await signer[method]?.encrypt(bobPubkey, `to bob by ${method}`);
    expect(await bob[method].decrypt(event.pubkey, sent ?? '')).toBe(`to bob by ${method}`);
    const received = await bob[method].encrypt(event.pubkey, `to alice by ${method}`);
    expect(await signer[method]?.decrypt(bobPubkey, received)).toBe(`to alice by ${method}`);
  }

  account.switchSignerTo(mallory);
  await expect(createUserSigner(account.login).signEvent(template)).rejects.toThrow('answered for another account');
});
