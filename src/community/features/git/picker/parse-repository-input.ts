import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { GIT_REPOSITORY_KIND } from '#src/core/nostr/git-kinds.ts';
import { toHexPubkey } from '#src/core/nostr/nip19.ts';
import { parseNostrId } from '#src/core/nostr/nostr-id.ts';
import {
  normalizeRelayHints,
  parseRepositoryAddress,
  type RepositoryAddress,
} from '#src/core/nostr/repository-address.ts';
import { parseNip05 } from '#src/core/profiles/nip05.ts';
import { resolveNip05 } from '#src/core/profiles/resolve-nip05.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';

const ERRORS = messageDescriptorMap({
  enterAddress: { id: 'gitRepositoryResolver.enterAddress', defaultMessage: 'Enter a repository address.' },
  onlyRepositoryKind: {
    id: 'gitRepositoryResolver.onlyRepositoryKind',
    defaultMessage: 'Only kind-30617 repository addresses are supported.',
  },
  invalidAddress: {
    id: 'gitRepositoryResolver.invalidAddress',
    defaultMessage: 'Repository address has an invalid owner or identifier.',
  },
  invalidRepositoryAddress: {
    id: 'gitRepositoryResolver.invalidRepositoryAddress',
    defaultMessage: 'Invalid repository address.',
  },
  enterNaddrOrUri: {
    id: 'gitRepositoryResolver.enterNaddrOrUri',
    defaultMessage: 'Enter an naddr or nostr:// repository address.',
  },
  invalidUri: { id: 'gitRepositoryResolver.invalidUri', defaultMessage: 'Invalid nostr:// repository address.' },
  identifierInvalid: {
    id: 'gitRepositoryResolver.identifierInvalid',
    defaultMessage: 'Repository identifier is invalid.',
  },
  identifierRequired: {
    id: 'gitRepositoryResolver.identifierRequired',
    defaultMessage: 'Repository identifier is required.',
  },
  ownerNotNpub: {
    id: 'gitRepositoryResolver.ownerNotNpub',
    defaultMessage: 'Repository owner is not a valid npub.',
  },
  ownerNotNip05: {
    id: 'gitRepositoryResolver.ownerNotNip05',
    defaultMessage: 'Repository owner is not a valid NIP-05 address.',
  },
  ownerRequired: {
    id: 'gitRepositoryResolver.ownerRequired',
    defaultMessage: 'Repository owner must be an npub or verified NIP-05 address.',
  },
  ownerUnverified: {
    id: 'gitRepositoryResolver.ownerUnverified',
    defaultMessage: "Couldn't verify that NIP-05 repository owner.",
  },
});

export interface RepositoryPointer {
  readonly address: RepositoryAddress;
  readonly relayHints: readonly RelayUrl[];
}

/** Browsers parse such URLs differently. */
const REMOTE = /^nostr:\/\/(?:([^@/?#]*)@)?([^/?#]*)([^?#]*)(.*)$/i;

/** Whether the text is a repository's address rather than a search. */
export const isRepositoryInput = (text: string): boolean => /^\s*(?:naddr1|nostr:)/i.test(text);

/** Reads an naddr, or a `nostr://` address of a git client. Rejects with a message for the user. */
export async function parseRepositoryInput(input: string): Promise<RepositoryPointer> {
  const text = input.trim();
  if (!text) fail('enterAddress');
  const id = parseNostrId(text.replace(/^nostr:(?=naddr1)/i, ''));
  if (id?.kind === 'addr') {
    const { identifier, kind, pubkey } = id.addr;
    if (kind !== GIT_REPOSITORY_KIND) fail('onlyRepositoryKind');
    return { address: addressOf(pubkey, identifier), relayHints: normalizeRelayHints(id.relays) };
  }
  if (/^(?:nostr:)?naddr1/i.test(text)) fail('invalidRepositoryAddress');
  const [, login = '', host = '', path = '', rest = ''] = REMOTE.exec(text) ?? fail('enterNaddrOrUri');
  if (login.includes(':') || host.includes(':') || rest) fail('invalidUri');

  const segments = path.split('/').filter(Boolean);
  const parts = segments.map((part) => decoded(part) ?? fail('identifierInvalid'));
  const identifier = parts.at(-1);
  if (identifier === undefined || parts.length > 2) fail('identifierRequired');
  const relay = parts.length === 2 ? [`wss://${parts[0]}`] : [];
  return { address: addressOf(await ownerOf(host, login), identifier), relayHints: normalizeRelayHints(relay) };
}

async function ownerOf(host: string, login: string): Promise<Pubkey> {
  if (/^npub1/i.test(host)) return toHexPubkey(host) ?? fail('ownerNotNpub');
  const name = decoded(login) ?? fail('ownerNotNip05');
  if (!name) fail('ownerRequired');
  const address = parseNip05(`${name}@${host}`) ?? fail('ownerNotNip05');
  return (await resolveNip05(address).catch(() => null)) ?? fail('ownerUnverified');
}

const addressOf = (owner: string, identifier: string): RepositoryAddress =>
  parseRepositoryAddress(`${GIT_REPOSITORY_KIND}:${owner}:${identifier}`) ?? fail('invalidAddress');

function decoded(text: string): string | undefined {
  try {
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}

function fail(reason: keyof typeof ERRORS): never {
  throw new Error(translate(ERRORS[reason]));
}
