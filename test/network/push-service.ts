// A push service. It answers like the real one and records what each device wants to be notified about. It never
// notifies devices, because that requires the browser vendors' servers.
import * as nip44 from 'nostr-tools/nip44';
import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { WebSocket } from 'ws';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { RelayConnection } from '#src/core/relay/relay-connection.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';

const CALL_KIND = 25_742;
const openSocket = ((url) => new WebSocket(url)) as OpenSocket;

/** How the service behaves. Tests change it while it runs. Fields that are undefined mean correct behaviour. */
export interface PushServiceScript {
  /** Receives requests but never answers. */
  readonly silent?: boolean;
  /** Answers with this error, or with the function's result for the method. */
  readonly refuse?: string | ((method: string) => string | undefined);
}

interface PushClient {
  readonly registration: unknown;
  readonly subscriptions: readonly unknown[];
}

interface Call {
  readonly id: string;
  readonly method: string;
  readonly params?: Readonly<Record<string, unknown>>;
}

export interface PushService {
  readonly pubkey: string;
  /** By the device's public key. */
  readonly clients: ReadonlyMap<string, PushClient>;
  /** The methods that were called, in this order. */
  readonly calls: readonly string[];
  /**
   * Resolves when the relays forward requests to the service. Earlier requests are lost, because relays don't store
   * them.
   */
  readonly ready: Promise<unknown>;
  /** Without an argument, the service behaves correctly again. */
  script(change?: PushServiceScript): void;
  /** Forgets all devices, like a service that has lost its data. */
  forget(): void;
  close(): Promise<void>;
}

export function startPushService(relays: readonly string[]): PushService {
  const secretKey = generateSecretKey();
  const pubkey = getPublicKey(secretKey);
  const connections = relays.map((relay) => new RelayConnection(relay, { openSocket }));
  const clients = new Map<string, PushClient>();
  const calls: string[] = [];
  const seen = new Set<string>();
  let script: PushServiceScript = {};

  const receive = async ({ id: eventId, pubkey: device, content }: NostrEvent) => {
    if (seen.has(eventId)) return;
    seen.add(eventId);
    const key = nip44.getConversationKey(secretKey, device);
    const call = JSON.parse(nip44.decrypt(content, key)) as Call;
    calls.push(call.method);
    if (script.silent) return;
    const refusal = typeof script.refuse === 'function' ? script.refuse(call.method) : script.refuse;
    const answer = refusal ? { error: refusal } : answerTo(call, device, clients);
    const event = finalizeEvent(
      {
        kind: CALL_KIND,
        content: nip44.encrypt(JSON.stringify({ id: call.id, ...answer }), key),
        tags: [['p', device]],
        created_at: Math.floor(Date.now() / 1_000),
      },
      secretKey,
    );
    await Promise.allSettled(connections.map((connection) => connection.event(event)));
  };

  const listenOn = async (connection: RelayConnection, onReady: () => void) => {
    try {
      for await (const [type, , event] of connection.req([{ kinds: [CALL_KIND], '#p': [pubkey] }])) {
        if (type === 'EOSE') onReady();
        if (type === 'EVENT') receive(event).catch((error: unknown) => console.error(error));
      }
    } catch {
      // The relay was closed, together with the whole network.
    }
  };
  const ready = Promise.all(
    connections.map((connection) => new Promise<void>((resolve) => void listenOn(connection, resolve))),
  );

  return {
    pubkey,
    clients,
    calls,
    ready,
    script(change = {}) {
      script = change;
    },
    forget: () => clients.clear(),
    async close() {
      await Promise.all(connections.map((connection) => connection.close()));
    },
  };
}

function answerTo({ method, params = {} }: Call, device: string, clients: Map<string, PushClient>): object {
  const client = clients.get(device);
  if (method === 'create') {
    clients.set(device, { subscriptions: [], ...client, registration: params });
    return { result: true };
  }
  if (!client) return { error: 'Unknown client' };
  switch (method) {
    case 'set':
      clients.set(device, { ...client, subscriptions: params.subscriptions as unknown[] });
      return { result: true };
    case 'get':
      return { result: { subscriptions: client.subscriptions } };
    case 'delete':
      clients.delete(device);
      return { result: true };
    case 'ping':
      return { result: 'pong' };
    default:
      return { error: `Method not found: ${method}` };
  }
}
