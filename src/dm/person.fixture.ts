// For tests: users who write to each other over real relays, each with a separate part of the device's store.
import { generateSecretKey, getEventHash, getPublicKey } from 'nostr-tools/pure';
import { WebSocket } from 'ws';
import { NsecSigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { LoginMethod } from '#src/core/contracts/account.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { giftWrapSeal, sealRumor } from './protocol/gift-wrap.ts';
import { PRIVATE_MESSAGE_KIND } from './protocol/kinds.ts';
import { buildDmRumor } from './protocol/rumor.ts';
import { dm17PeerTags } from './protocol/rumor-tags.ts';
import type { DmDelivery } from './send/types.ts';
import type { Dm17Context } from './types.ts';

const pools = new Set<RoutedRelayPool>();

export class Person {
  readonly secretKey: Uint8Array;
  readonly pubkey: Pubkey;
  readonly signer: Signer;
  /** The relays on which others find this user's messages are sent; empty without such a list. */
  readonly inbox: readonly RelayUrl[];

  constructor(inbox: readonly RelayUrl[] = [], secretKey = generateSecretKey()) {
    this.secretKey = secretKey;
    this.pubkey = getPublicKey(secretKey) as Pubkey;
    this.signer = new NsecSigner(secretKey);
    this.inbox = inbox;
  }

  rumor(to: readonly Person[], fields: Partial<Rumor> & { readonly createdAt?: number } = {}): Rumor {
    const { content = 'hello', createdAt, kind = PRIVATE_MESSAGE_KIND, tags = [] } = fields;
    const named = dm17PeerTags(to.map(({ pubkey }) => pubkey));
    return buildDmRumor({ kind, content, tags: [...named, ...tags], createdAt, pubkey: this.pubkey });
  }

  /** A direct message as relays deliver it. `createdAt` sets the wrap's date. */
  async dm(reader: Person, rumor: Rumor, createdAt?: number): Promise<NostrEvent> {
    const wrap = await giftWrapSeal(await sealRumor(rumor, reader.pubkey, this.signer), reader.pubkey);
    return createdAt === undefined ? wrap : withOwnId({ ...wrap, created_at: createdAt });
  }

  /** As older apps write it (NIP-04). */
  async legacyDm(reader: Person, text: string, createdAt = nowSeconds()): Promise<NostrEvent> {
    const content = await this.signer.nip04!.encrypt(reader.pubkey, text);
    return this.signer.signEvent({ kind: 4, content, tags: [['p', reader.pubkey]], created_at: createdAt });
  }

  /** With a separate relay pool. */
  context(relays = this.inbox, changes: Partial<Dm17Context> = {}): Dm17Context {
    const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
    const account = { pubkey: this.pubkey, signer: this.signer, isLocalKey: true };
    const nostr = new RoutedRelayPool({ relaySets, account }, ((url) => new WebSocket(url)) as OpenSocket);
    pools.add(nostr);
    const method: LoginMethod = 'nsec';
    const openSecretKey = async () => this.secretKey;
    return { nostr, signer: this.signer, self: this.pubkey, method, openSecretKey, relays, ...changes };
  }

  delivery(everybody: readonly Person[], changes: Partial<DmDelivery> = {}): DmDelivery {
    const { method, nostr: pool, relays: ownRelays, self, signer } = this.context();
    const inboxRelaysOf = async (pubkey: Pubkey) => everybody.find((other) => other.pubkey === pubkey)?.inbox ?? [];
    return { pool, signer, self, method, ownRelays, inboxRelaysOf, ...changes };
  }
}

/** The signature becomes invalid, but signatures of wraps aren't checked. */
export const withOwnId = (wrap: NostrEvent): NostrEvent => ({ ...wrap, id: getEventHash(wrap) });

export async function closeConnections(): Promise<void> {
  await Promise.all(Array.from(pools, (pool) => pool.close()));
  pools.clear();
}
