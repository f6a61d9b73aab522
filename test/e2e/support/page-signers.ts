// Signers that a page finds on the device: a browser extension (NIP-07), and an Android signer app (NIP-55).
import type { BrowserContext } from 'playwright-core';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { EventTemplate } from '#src/core/contracts/events.ts';
import type { PhoneShell } from '#src/core/native/native-plugin.ts';

export interface PageSigner {
  /** The texts that it was asked to decrypt, in order. */
  readonly decrypted: readonly string[];
}

/**
 * Takes and returns only strings, so that the same function serves both kinds of signer. For
 * encryption and decryption, `first` is the text and `second` the other party's public key.
 */
type Ask = (method: string, first?: string, second?: string) => Promise<string>;

/**
 * Call this before opening the page, since init scripts run only on later navigations. A device
 * can take just one of the two signers, because Playwright refuses to expose `askSigner` twice.
 */
export async function installExtension(device: BrowserContext, secretKey: Uint8Array): Promise<PageSigner> {
  const signer = await exposeSigner(device, secretKey);
  await device.addInitScript(() => {
    // This function runs in the page and can't use variables from Node. It reaches the signer
    // through the exposed global, so the secret key stays in Node.
    const { askSigner } = globalThis as unknown as { askSigner: Ask };
    const nostr = {
      getPublicKey: () => askSigner('get_public_key'),
      signEvent: async (template: object) =>
        JSON.parse(await askSigner('sign_event', JSON.stringify(template))) as unknown,
      nip44: {
        // NIP-07 puts the peer first, but `Ask` wants the text first, so the arguments swap places
        // here and in `exposeSigner`.
        encrypt: (peer: string, text: string) => askSigner('nip44_encrypt', text, peer),
        decrypt: (peer: string, text: string) => askSigner('nip44_decrypt', text, peer),
      },
    };
    Object.assign(globalThis, { nostr });
  });
  return signer;
}

/** Makes the page believe that it runs in the Android app. */
export async function installSignerApp(device: BrowserContext, secretKey: Uint8Array): Promise<PageSigner> {
  const signer = await exposeSigner(device, secretKey);
  await device.addInitScript(() => {
    const { askSigner } = globalThis as unknown as { askSigner: Ask };
    const answers: Record<string, (options: { type: string; payload: string; pubkey?: string }) => Promise<object>> = {
      setPackageName: async () => ({}),
      getInstalledSignerApps: async () => ({ apps: [{ packageName: 'app.signer', name: 'Signet' }] }),
      getPublicKey: async () => ({ pubkey: await askSigner('get_public_key') }),
      async request({ type, payload, pubkey }) {
        const result = await askSigner(type, payload, pubkey);
        // A signed event travels as JSON text in `event`, where the extension above returns a
        // parsed object. Other answers go in `result`.
        return type === 'sign_event' ? { result: '', event: result } : { result };
      },
    };
    const Capacitor: PhoneShell = {
      isNativePlatform: () => true,
      getPlatform: () => 'android',
      PluginHeaders: [{ name: 'NostrSignerPlugin' }, { name: 'SarvikSigner' }],
      // Looks up the method alone, whichever plugin is named. A method without an entry resolves
      // to `undefined` instead of failing.
      nativePromise: async (_plugin, method, options) => answers[method]?.(options as never),
      nativeCallback: () => '',
    };
    Object.assign(globalThis, { Capacitor });
  });
  return signer;
}

async function exposeSigner(device: BrowserContext, secretKey: Uint8Array): Promise<PageSigner> {
  const signer = new SecretKeySigner(secretKey);
  const decrypted: string[] = [];
  const ask: Ask = async (method, first = '', second = '') => {
    switch (method) {
      case 'get_public_key':
        return signer.getPublicKey();
      case 'sign_event':
        return JSON.stringify(await signer.signEvent(JSON.parse(first) as EventTemplate));
      case 'nip44_encrypt':
        return signer.nip44.encrypt(second, first);
      case 'nip44_decrypt':
        // Recorded before decrypting, so a text that fails to decrypt is listed too.
        decrypted.push(first);
        return signer.nip44.decrypt(second, first);
      default:
        throw new Error(`This signer does not know ${method}`);
    }
  };
  await device.exposeFunction('askSigner', ask);
  // This is the array that `ask` appends to, so a test sees later requests without asking again.
  return { decrypted };
}
