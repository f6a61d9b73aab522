// The wallet services of an account. Their connection strings can spend money, so they are stored encrypted on this
// device and never synced.
import { deviceMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { readLocal, watchOtherTabsLocal } from '#src/core/local-storage.ts';
import { accountScopedKey, NWC_ACTIVE_KEY, NWC_CONNECTIONS_KEY } from '#src/core/names/storage-keys.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { number, object, type ShapeValue, text, valueOf } from '#src/core/shapes.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { parseList, sealedText } from '../sealed-text.ts';
import { connectWallet, type WalletClient, WalletSilence } from './wallet-client.ts';
import { isWalletUri, parseWalletUri, type WalletUri } from './wallet-uri.ts';

const TEXTS = messageDescriptorMap({
  notConnectionString: {
    id: 'walletProvider.notConnectionString',
    defaultMessage: 'Not a wallet connection string (expected nostr+walletconnect://…).',
  },
  alreadyConnected: { id: 'walletProvider.alreadyConnected', defaultMessage: 'That wallet is already connected.' },
  noResponse: {
    id: 'walletProvider.noResponse',
    defaultMessage: "Wallet didn't respond. Check the connection string and try again.",
  },
  unreachable: { id: 'walletProvider.unreachable', defaultMessage: "Couldn't reach that wallet." },
  defaultAlias: { id: 'walletProvider.defaultAlias', defaultMessage: 'Lightning wallet' },
});

const connection = object({ connectionString: text, alias: text, addedAt: number });

export type NwcConnection = Readonly<ShapeValue<typeof connection>>;

export interface WalletConnections {
  /** Oldest first. */
  readonly connections: readonly NwcConnection[];
  readonly activeConnection: NwcConnection | undefined;
}

export const NO_CONNECTIONS: WalletConnections = { connections: [], activeConnection: undefined };

/** Rejects while the device's secrets are locked. */
export async function loadConnections(pubkey: string): Promise<WalletConnections> {
  const [stored, active] = await Promise.all([listOf(pubkey).read(), activeOf(pubkey).read()]);
  const connections = parseList(stored).flatMap((item) => valueOf(connection, item) ?? []);
  return connectionsWith(connections, active);
}

/** Notifies when another tab has added, removed or chosen a wallet. */
export function watchConnections(pubkey: string, listener: () => void): Release {
  const releases = [NWC_CONNECTIONS_KEY, NWC_ACTIVE_KEY].map((key) =>
    watchOtherTabsLocal(accountScopedKey(key, pubkey), listener),
  );
  return () => releases.forEach((release) => release());
}

/**
 * Adds a wallet after checking that it answers. It becomes active if no other is. Rejects with a translated message.
 */
export async function addConnection(
  pubkey: string,
  pasted: string,
  alias = '',
  connect: (uri: WalletUri) => WalletClient = connectWallet,
): Promise<void> {
  const connectionString = pasted.trim();
  if (!isWalletUri(connectionString)) throw new Error(translate(TEXTS.notConnectionString));
  const isKnown = ({ connections }: WalletConnections) =>
    connections.some((known) => known.connectionString === connectionString);
  if (isKnown(await loadConnections(pubkey))) throw new Error(translate(TEXTS.alreadyConnected));
  const uri = parseWalletUri(connectionString);
  if (!uri) throw new Error(translate(TEXTS.unreachable));
  const client = connect(uri);
  try {
    await client.request('get_info');
  } catch (error) {
    if (error instanceof WalletSilence) throw new Error(translate(TEXTS.noResponse), { cause: error });
    throw error instanceof Error && error.message ? error : new Error(translate(TEXTS.unreachable), { cause: error });
  } finally {
    client.close();
  }
  const added = { connectionString, alias: alias.trim() || translate(TEXTS.defaultAlias), addedAt: deviceMs() };
  await change(pubkey, (before) =>
    isKnown(before)
      ? before
      : connectionsWith([...before.connections, added], (before.activeConnection ?? added).connectionString),
  );
}

/** If the active wallet is removed, the oldest of the others becomes active. */
export const removeConnection = (pubkey: string, connectionString: string): Promise<void> =>
  change(pubkey, ({ activeConnection, connections }) => {
    const others = connections.filter((known) => known.connectionString !== connectionString);
    const active = others.find((known) => known === activeConnection) ?? others[0];
    return connectionsWith(others, active?.connectionString);
  });

export const setActiveConnection = (pubkey: string, connectionString: string): Promise<void> =>
  change(pubkey, (before) =>
    before.connections.some((known) => known.connectionString === connectionString)
      ? connectionsWith(before.connections, connectionString)
      : before,
  );

/**
 * Resolves to `true` once if the browser has deleted the key that opens the account's wallets. Their list stays stored,
 * because a tab that was frozen meanwhile can restore that key.
 */
export async function leaveLostWallet(pubkey: string): Promise<boolean> {
  const isStored = readLocal(accountScopedKey(NWC_ACTIVE_KEY, pubkey)) !== null;
  if (!isStored || (await activeOf(pubkey).read()) !== undefined) return false;
  await activeOf(pubkey).write(undefined);
  return true;
}

const connectionsWith = (connections: readonly NwcConnection[], active: string | undefined): WalletConnections => ({
  connections,
  activeConnection: connections.find(({ connectionString }) => connectionString === active),
});

const listOf = (pubkey: string) => sealedText(accountScopedKey(NWC_CONNECTIONS_KEY, pubkey));
const activeOf = (pubkey: string) => sealedText(accountScopedKey(NWC_ACTIVE_KEY, pubkey));

const change = (pubkey: string, next: (before: WalletConnections) => WalletConnections): Promise<void> =>
  runSerialByKey(accountScopedKey(NWC_CONNECTIONS_KEY, pubkey), async () => {
    const before = await loadConnections(pubkey);
    const { activeConnection, connections } = next(before);
    await listOf(pubkey).write(connections.length > 0 ? JSON.stringify(connections) : undefined);
    await activeOf(pubkey).write(activeConnection?.connectionString);
  });
