// Accounts whose key is in a signer app on the same Android phone (NIP-55).
import { getEventHash } from 'nostr-tools/pure';
import { isAndroid } from '#src/core/config/platform.ts';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import type { Cipher, Signer } from '#src/core/contracts/signer.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { nativePlugin } from '#src/core/native/native-plugin.ts';
import { randomId } from './random-id.ts';
import { otherEventError, parseSignedCopy } from './signed-copy.ts';

export interface InstalledSignerApp {
  readonly packageName: string;
  readonly name: string;
  readonly iconUrl?: string;
}

type RequestType = 'sign_event' | 'nip04_encrypt' | 'nip04_decrypt' | 'nip44_encrypt' | 'nip44_decrypt';

interface SignerRequest {
  readonly packageName: string;
  readonly type: RequestType;
  readonly payload: string;
  readonly id: string;
  /** The account whose key must be used. */
  readonly currentUser: string;
  /** The other party of an encryption. */
  readonly pubkey?: string;
}

const signerPlugin = nativePlugin<{
  /** The plugin remembers the app for `getPublicKey`. */
  setPackageName(options: { packageName: string }): Promise<unknown>;
  getPublicKey(): Promise<{ pubkey: string }>;
  getInstalledSignerApps(): Promise<{ apps: InstalledSignerApp[] }>;
  signPsbt(options: { packageName: string; psbtHex: string; pubkey: string; id: string }): Promise<{ result: string }>;
}>('NostrSignerPlugin');

const requestPlugin = nativePlugin<{
  /** `event` is the whole signed event as JSON; some apps return only the signature. */
  request(options: SignerRequest): Promise<{ result: string; event?: string }>;
}>('SarvikSigner');

class AndroidOnlyError extends Error {
  readonly code = 'ANDROID_ONLY';
  constructor() {
    super('The signer plugin works only on Android. The web and iOS use a NIP-07 provider.');
  }
}

function requireAndroid(): void {
  if (!isAndroid()) throw new AndroidOnlyError();
}

export class AndroidSigner implements Signer {
  readonly #packageName: string;
  #pubkey: string | undefined;
  #connecting: Promise<string> | undefined;

  constructor(packageName: string, pubkey?: string) {
    this.#packageName = packageName;
    this.#pubkey = pubkey;
  }

  static async getSignerApps(): Promise<InstalledSignerApp[]> {
    requireAndroid();
    return (await signerPlugin.getInstalledSignerApps()).apps;
  }

  getPublicKey(): Promise<string> {
    if (!this.#connecting) {
      const connecting = this.#connect();
      this.#connecting = connecting;
      connecting.catch(() => (this.#connecting = undefined));
    }
    return this.#connecting;
  }

  async signEvent({ kind, created_at, tags, content }: EventTemplate): Promise<NostrEvent> {
    const pubkey = await this.getPublicKey();
    const rumor = { pubkey, created_at, kind, tags, content };
    const id = getEventHash(rumor);
    const payload = JSON.stringify({ ...rumor, id, sig: '' });
    const { result, event } = await this.#request('sign_event', payload, { id: `${id}:${randomId()}` });
    const signed = parseSignedCopy(event ? parseJsonObject(event) : { ...rumor, id, sig: result }, rumor);
    if (!signed) throw otherEventError();
    return signed;
  }

  readonly nip04: Cipher = {
    encrypt: async (peer, text) => (await this.#request('nip04_encrypt', text, { pubkey: peer })).result,
    decrypt: async (peer, text) => (await this.#request('nip04_decrypt', text, { pubkey: peer })).result,
  };

  readonly nip44: Cipher = {
    encrypt: async (peer, text) => (await this.#request('nip44_encrypt', text, { pubkey: peer })).result,
    decrypt: async (peer, text) => (await this.#request('nip44_decrypt', text, { pubkey: peer })).result,
  };

  async signPsbt(psbtHex: string): Promise<string> {
    const pubkey = await this.getPublicKey();
    const id = randomId();
    return (await signerPlugin.signPsbt({ packageName: this.#packageName, psbtHex, pubkey, id })).result;
  }

  async #connect(): Promise<string> {
    requireAndroid();
    await signerPlugin.setPackageName({ packageName: this.#packageName });
    this.#pubkey ??= (await signerPlugin.getPublicKey()).pubkey;
    return this.#pubkey;
  }

  async #request(type: RequestType, payload: string, fields: { id?: string; pubkey?: string }) {
    const currentUser = await this.getPublicKey();
    return requestPlugin.request({
      packageName: this.#packageName,
      type,
      payload,
      id: randomId(),
      currentUser,
      ...fields,
    });
  }
}
