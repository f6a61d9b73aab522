// Accounts whose key is in a browser extension (NIP-07).
import { sleep } from '#src/core/clock.ts';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import type { Cipher, Signer } from '#src/core/contracts/signer.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { PsbtUnsupportedError } from './psbt-signing.ts';
import { parseSignedCopy } from './signed-copy.ts';
import { SignerSilentError } from './signer-silence.ts';

/** The object that the extension adds to the page. */
export interface PageExtension {
  getPublicKey(): Promise<string>;
  signEvent(template: EventTemplate): Promise<unknown>;
  getRelays?(): Promise<Record<string, { read: boolean; write: boolean }>>;
  signPsbt?(psbtHex: string): Promise<string>;
  readonly nip04?: Cipher;
  readonly nip44?: Cipher;
}

const MESSAGES = messageDescriptorMap({
  missing: {
    id: 'extensionSigner.missing',
    defaultMessage:
      'Your browser extension doesn’t answer. Check that it is switched on for this page, then try again.',
  },
  noEncryption: {
    id: 'extensionSigner.noEncryption',
    defaultMessage: 'Your browser extension can’t encrypt or decrypt messages. Try a different extension.',
  },
  otherEvent: {
    id: 'extensionSigner.otherEvent',
    defaultMessage: 'Your browser extension signed something else than was asked for. Nothing was sent.',
  },
  psbtUnsupported: {
    id: 'extensionSigner.psbtUnsupported',
    defaultMessage:
      "Your browser extension doesn't support sending Bitcoin. Try a different extension, or log in with your secret key.",
  },
});

/** Extensions may load after the page's first scripts. */
const WAIT_MS = 5_000;
const POLL_MS = 50;
/** The time for a prompt that the user has to answer. */
const ANSWER_MS = 65_000;

const pageExtension = (): PageExtension | undefined => (globalThis as { nostr?: PageExtension }).nostr;

async function waitForExtension(): Promise<PageExtension> {
  for (let waitedMs = 0; !pageExtension() && waitedMs < WAIT_MS; waitedMs += POLL_MS) await sleep(POLL_MS);
  const extension = pageExtension();
  if (!extension) throw new SignerSilentError(translate(MESSAGES.missing));
  return extension;
}

export class ExtensionSigner implements Signer {
  readonly nip04 = extensionCipher('nip04');
  readonly nip44 = extensionCipher('nip44');

  async getPublicKey(): Promise<string> {
    return (await waitForExtension()).getPublicKey();
  }

  async signEvent({ kind, created_at, tags, content }: EventTemplate): Promise<NostrEvent> {
    const template = { kind, created_at, tags, content };
    const event = parseSignedCopy(await inTime((await waitForExtension()).signEvent(template)), template);
    if (!event) throw new Error(translate(MESSAGES.otherEvent));
    return event;
  }

  async getRelays(): Promise<Record<string, { read: boolean; write: boolean }>> {
    return (await (await waitForExtension()).getRelays?.()) ?? {};
  }

  async signPsbt(psbtHex: string): Promise<string> {
    const extension = await waitForExtension();
    if (!extension.signPsbt) throw new PsbtUnsupportedError(translate(MESSAGES.psbtUnsupported));
    return extension.signPsbt(psbtHex);
  }
}

/** Extensions leave a request open until the user answers their prompt. */
async function inTime<Answer>(answer: Promise<Answer>): Promise<Answer> {
  const controller = new AbortController();
  const silence = sleep(ANSWER_MS, controller.signal).then((): never => {
    throw new SignerSilentError(translate(MESSAGES.missing));
  });
  return Promise.race([answer, silence]).finally(() => controller.abort());
}

function extensionCipher(method: 'nip04' | 'nip44'): Cipher {
  const cipher = async () => {
    const offered = (await waitForExtension())[method];
    if (!offered) throw new Error(translate(MESSAGES.noEncryption));
    return offered;
  };
  return {
    encrypt: async (peer, text) => inTime((await cipher()).encrypt(peer, text)),
    // Prompts to decrypt queue up behind each other, so these have no time-out.
    decrypt: async (peer, text) => (await cipher()).decrypt(peer, text),
  };
}
