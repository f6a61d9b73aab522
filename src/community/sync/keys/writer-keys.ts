// The secrets and certificates with which this account writes in restricted channels and admits other writers. Held in
// memory and stored on the device. Every `store` in this file must encrypt its values.
import { schnorr } from '@noble/curves/secp256k1.js';
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { type ChannelId, type CommunityId, isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { KvStore } from '#src/core/contracts/store.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { isSecretKey } from '#src/core/nostr/curve.ts';
import { POSTABLE_SINCE_PREFIX, WRITER_KEYS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelWriterKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { StreamKey, WriterLog } from '#src/community/protocol/types.ts';
import { isValidWriterCertificate } from '#src/community/protocol/writers/writer-certificate.ts';
import { certifierOf, currentWriterSpan, writerSpans } from '#src/community/protocol/writers/writer-log.ts';

/** What the account has for one writer epoch of a channel. Secrets are 64 hex characters. */
interface WriterKeyEntry {
  /** The received writer secret. */
  readonly secret?: string;
  readonly cert?: string;
  /** The secrets of an epoch started by this account. */
  readonly minted?: string;
  readonly mintedCertifier?: string;
  /** The received secret of the certifier. */
  readonly certifier?: string;
}

/** Keys have the form "<community>:<channel>:<epoch>". */
const entries = new Map<string, WriterKeyEntry>();
/** By "<community>:<channel>", in milliseconds. */
const postableSince = new Map<string, number>();
const changes = new Listeners();
let loading: Promise<void> | undefined;

const nameOf = (communityIdHex: CommunityId, channelIdHex: ChannelId, epoch: number): string =>
  `${communityIdHex}:${channelIdHex}:${epoch}`;

/** Resolves when the stored entries have been loaded. The lookups below need that. */
export function loadWriterKeys(store: KvStore): Promise<void> {
  resetAtExit();
  if (loading) return loading;
  const load = Promise.all([
    store.list({ prefix: WRITER_KEYS_PREFIX }),
    store.list({ prefix: POSTABLE_SINCE_PREFIX }),
  ]).then(
    ([keyEntries, marks]) => {
      if (loading !== load) return; // the user has logged out in the meantime
      for (const { key, value } of keyEntries) {
        const name = key.slice(WRITER_KEYS_PREFIX.length);
        entries.set(name, { ...parseEntry(value), ...entries.get(name) });
      }
      for (const { key, value } of marks) {
        const name = key.slice(POSTABLE_SINCE_PREFIX.length);
        if (typeof value === 'number' && !postableSince.has(name)) postableSince.set(name, value);
      }
      announce();
    },
    () => void (loading = undefined), // the next call tries again
  );
  loading = load;
  return load;
}

export const subscribeWriterKeys = (listener: () => void): Release => changes.subscribe(listener);

/** Call this when a community has been removed from the device. */
export async function forgetWriterKeys(store: KvStore, communityIdHex: CommunityId): Promise<void> {
  await loadWriterKeys(store);
  const forget = (map: Map<string, unknown>, prefix: string) => {
    const names = [...map.keys()].filter((name) => name.startsWith(`${communityIdHex}:`));
    for (const name of names) map.delete(name);
    return names.map((name) => store.delete(prefix + name));
  };
  const deletions = [...forget(entries, WRITER_KEYS_PREFIX), ...forget(postableSince, POSTABLE_SINCE_PREFIX)];
  announce();
  await Promise.allSettled(deletions);
}

/** The secret for a writer's public key, whether received or generated here. */
export function writerSecretFor(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  epoch: number,
  pk: Pubkey,
): Uint8Array | undefined {
  const { secret, minted } = entries.get(nameOf(communityIdHex, channelIdHex, epoch)) ?? {};
  return [secret, minted]
    .filter(isHex64)
    .map(hexToBytes)
    .find((candidate) => deriveChannelWriterKey(candidate, parseHex32(channelIdHex), epoch).pk === pk);
}

/** The writer key of the current epoch. */
export function heldWriterKey(
  communityIdHex: CommunityId,
  log: WriterLog,
): { readonly epoch: number; readonly secret: Uint8Array; readonly pk: Pubkey } | undefined {
  const span = currentWriterSpan(log);
  const secret = span && writerSecretFor(communityIdHex, log.channel, span.epoch, span.pk);
  return secret && { epoch: span.epoch, secret, pk: span.pk };
}

/** The writer key of any epoch. A message that is sent again keeps its original epoch. */
export function writerStreamKeyAt(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  log: WriterLog,
  epoch: number,
): StreamKey | undefined {
  const pk = writerSpans(log).find((span) => span.epoch === epoch)?.pk;
  const secret = pk && writerSecretFor(communityIdHex, channelIdHex, epoch, pk);
  return secret && deriveChannelWriterKey(secret, parseHex32(channelIdHex), epoch);
}

export function heldCertifierSecret(
  communityIdHex: CommunityId,
  log: WriterLog,
  epoch: number,
): Uint8Array | undefined {
  const { certifier, mintedCertifier } = entries.get(nameOf(communityIdHex, log.channel, epoch)) ?? {};
  const pk = certifierOf(log, epoch);
  return [certifier, mintedCertifier]
    .filter(isHex64)
    .map(hexToBytes)
    .find((candidate) => isSecretOf(candidate, pk));
}

export function isSecretOf(secret: Uint8Array, pk: Pubkey | undefined): boolean {
  return isSecretKey(secret) && bytesToHex(schnorr.getPublicKey(secret)) === pk;
}

/** This account's certificate for the epoch, if it has a valid one. */
export function storedWriterCertificate(
  communityId: Uint8Array,
  log: WriterLog,
  epoch: number,
  member: Pubkey,
): string | undefined {
  const { cert } = entries.get(nameOf(bytesToHex(communityId) as CommunityId, log.channel, epoch)) ?? {};
  return cert !== undefined && isValidWriterCertificate(communityId, log, epoch, member, cert) ? cert : undefined;
}

/** Saves received secrets. If storing fails, they can be received again. */
export async function storeWriterMaterial(
  store: KvStore,
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  epoch: number,
  received: { readonly secret?: Uint8Array; readonly cert?: string; readonly certifier?: Uint8Array },
): Promise<void> {
  const { secret, cert, certifier } = received;
  const name = nameOf(communityIdHex, channelIdHex, epoch);
  const added: WriterKeyEntry = {
    ...(secret && { secret: bytesToHex(secret) }),
    ...(cert !== undefined && { cert }),
    ...(certifier && { certifier: bytesToHex(certifier) }),
  };
  hold(name, added);
  try {
    await keep(store, name, await readEntry(store, name));
  } catch {
    // still available in memory until the page closes
  }
}

/** Saves the account's own secret and certificate for an epoch that it has started. */
export const storeOwnWriterSecret = (
  store: KvStore,
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  epoch: number,
  secret: Uint8Array,
  cert?: string,
): Promise<void> => storeWriterMaterial(store, communityIdHex, channelIdHex, epoch, { secret, cert });

/**
 * The secrets with which this account starts a writer epoch. The same for every attempt, because writers would
 * otherwise end up with different keys. Rejects if they couldn't be stored; nothing must be sent then.
 */
export async function mintedWriterSecrets(
  store: KvStore,
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  epoch: number,
): Promise<{ readonly secret: Uint8Array; readonly certifier: Uint8Array }> {
  const name = nameOf(communityIdHex, channelIdHex, epoch);
  const stored = await readEntry(store, name);
  const known = { ...entries.get(name), ...stored };
  hold(name, {
    minted: known.minted ?? randomSecret(),
    mintedCertifier: known.mintedCertifier ?? randomSecret(),
  });
  if (!stored?.minted || !stored.mintedCertifier) await keep(store, name, stored);
  const { minted, mintedCertifier } = (await readEntry(store, name)) ?? {};
  if (!minted || !mintedCertifier) throw new Error('this device did not keep the new writer key');
  // Another tab may have been faster, so use what is stored.
  hold(name, { minted, mintedCertifier });
  return { secret: hexToBytes(minted), certifier: hexToBytes(mintedCertifier) };
}

const randomSecret = (): string => bytesToHex(schnorr.utils.randomSecretKey());

/** Since when the member has been waiting for the channel's writer key; far in the future if they aren't. */
export function notePostableSince(
  store: KvStore,
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  eligible: boolean,
  nowMs: number,
): number {
  const name = `${communityIdHex}:${channelIdHex}`;
  const key = POSTABLE_SINCE_PREFIX + name;
  const known = postableSince.get(name);
  if (!eligible) {
    if (postableSince.delete(name)) store.delete(key).catch(() => undefined); // the next run tries again
    return Number.MAX_SAFE_INTEGER;
  }
  if (known !== undefined) return known;
  resetAtExit();
  postableSince.set(name, nowMs);
  store.set(key, nowMs).catch(() => undefined); // if this fails, the wait only seems to start later
  return nowMs;
}

function hold(name: string, added: WriterKeyEntry): void {
  resetAtExit();
  entries.set(name, { ...entries.get(name), ...added });
  announce();
}

/** Merges the entry in memory with the stored one, because each may have fields that the other lacks. */
const keep = (store: KvStore, name: string, stored: WriterKeyEntry | undefined): Promise<void> =>
  store.set(WRITER_KEYS_PREFIX + name, { ...stored, ...entries.get(name) });

const readEntry = async (store: KvStore, name: string): Promise<WriterKeyEntry | undefined> =>
  parseEntry(await store.get(WRITER_KEYS_PREFIX + name));

function parseEntry(value: unknown): WriterKeyEntry | undefined {
  if (typeof value !== 'object' || value === null) return undefined;
  return Object.fromEntries(Object.entries(value).filter(([, text]) => typeof text === 'string'));
}

const resetAtExit = () => registerExitReset('writer keys', forgetAll);

function announce(): void {
  changes.notify();
}

function forgetAll(): void {
  loading = undefined;
  entries.clear();
  postableSince.clear();
  announce();
}
