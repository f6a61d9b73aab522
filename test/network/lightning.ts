// Lightning payments without a real payment network. One service issues invoices for each member (LNURL) and receipts
// for public zaps, another holds the members' wallets (Nostr Wallet Connect). Both use the same list of payments. The
// bitcoin explorer is below `/api`.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text as readText } from 'node:stream/consumers';
import { bytesToHex } from '@noble/hashes/utils.js';
import * as nip04 from 'nostr-tools/nip04';
import * as nip44 from 'nostr-tools/nip44';
import { finalizeEvent, getPublicKey } from 'nostr-tools/pure';
import { WebSocket } from 'ws';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { RelayConnection } from '#src/core/relay/relay-connection.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { type BitcoinChain, type ExplorerScript, startExplorer } from './explorer.ts';
import { type Invoice, makeInvoice } from './invoices.ts';
import { fixedBytes } from './seed-members.ts';

/**
 * How wallets and services behave. Tests change it while they run. Fields that are undefined mean correct behaviour.
 */
export interface LightningScript {
  readonly delayMs?: number;
  /** Wallets refuse to pay, with this error code of NIP-47. */
  readonly refuse?: string;
  /** Wallets pay but never answer. */
  readonly silent?: boolean;
  /** Wallets pay but answer with an error. */
  readonly lies?: boolean;
  /** Wallets don't report the state of payments. */
  readonly hidesPayments?: boolean;
  /** Wallets only look up invoices that they have issued themselves. */
  readonly knowsOnlyOwn?: boolean;
  /** Wallets report that a payment is still in progress. */
  readonly pending?: boolean;
  /** Invoices are for another amount than requested. */
  readonly wrongAmount?: boolean;
}

export interface Lightning {
  readonly url: string;
  readonly chain: BitcoinChain;
  /** Payment hashes in the order of the payments. One that was paid twice is included twice. */
  readonly paid: readonly string[];
  /** Resolves when the wallets can be reached. */
  readonly ready: Promise<unknown>;
  script(change?: LightningScript): void;
  close(): Promise<void>;
}

export interface LightningOptions {
  /** Default: a free port. */
  readonly port?: number;
  /** The relay through which wallets are reached. */
  readonly relay: string;
}

interface Bill extends Invoice {
  readonly zapRequest?: string | undefined;
}

const INFO_KIND = 13_194;
const REQUEST_KIND = 23_194;
const ANSWER_KIND = 23_195;
const RECEIPT_KIND = 9_735;
const EXPLORER = '/api';

const serviceKey = fixedBytes('wallet service');
const servicePubkey = getPublicKey(serviceKey);
const openSocket = ((url) => new WebSocket(url)) as OpenSocket;

/** The link for connecting the member's wallet in the app's settings. */
export const walletLink = (name: string, relay: string): string =>
  `nostr+walletconnect://${servicePubkey}?${new URLSearchParams({ relay, secret: bytesToHex(fixedBytes(`wallet of ${name}`)) })}`;

export async function startLightning({ port = 0, relay }: LightningOptions): Promise<Lightning> {
  const bills = new Map<string, Bill>();
  const paid: string[] = [];
  const connection = new RelayConnection(relay, { openSocket });
  let script: LightningScript = {};
  let explorerScript: ExplorerScript = {};
  const explorer = startExplorer(() => explorerScript);

  const server = createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '/', url);
    response.setHeader('Access-Control-Allow-Origin', '*');
    const send = (body: object) => response.setHeader('Content-Type', 'application/json').end(JSON.stringify(body));
    const isPost = request.method === 'POST';
    if (pathname.startsWith(EXPLORER)) {
      const explore = async () => {
        const answer = await explorer.answer(
          pathname.slice(EXPLORER.length),
          isPost ? await readText(request) : undefined,
        );
        if (!answer) response.destroy();
        else if (typeof answer.body === 'string') response.writeHead(answer.status).end(answer.body);
        else send(answer.body as object);
      };
      void explore();
    } else if (isPost) {
      // For tests that run in another process.
      void readText(request).then((words) => {
        const change: unknown = JSON.parse(words || '{}');
        if (pathname === '/explorer') explorerScript = change as ExplorerScript;
        else script = change as LightningScript;
        send({});
      });
    } else if (pathname === '/paid') send(paid);
    else if (pathname === '/transactions') send(explorer.chain.transactions);
    else if (/^\/pay\/\w+$/.test(pathname)) {
      send({
        tag: 'payRequest',
        callback: `${url}${pathname}/invoice`,
        minSendable: 1_000,
        maxSendable: 1_000_000_000,
        commentAllowed: 100,
        allowsNostr: true,
        nostrPubkey: servicePubkey,
      });
    } else if (/^\/pay\/\w+\/invoice$/.test(pathname)) {
      const amountMsats = Number(searchParams.get('amount'));
      const bill = makeInvoice(script.wrongAmount ? amountMsats * 10 : amountMsats);
      bills.set(bill.paymentHash, { ...bill, zapRequest: searchParams.get('nostr') ?? undefined });
      send({ pr: bill.text });
    } else response.writeHead(404).end();
  });
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(port, 'localhost', resolve));
  const url = `http://localhost:${(server.address() as AddressInfo).port}`;

  const publish = (kind: number, tags: string[][], content: string) =>
    connection.event(finalizeEvent({ kind, tags, content, created_at: Math.floor(Date.now() / 1000) }, serviceKey));

  const pay = async ({ paymentHash, preimage, text, zapRequest }: Bill) => {
    paid.push(paymentHash);
    if (!zapRequest) return;
    const { pubkey, tags } = JSON.parse(zapRequest) as NostrEvent;
    const shared = tags.filter(([name]) => name === 'p' || name === 'e');
    const receiptTags = Object.entries({ P: pubkey, bolt11: text, preimage, description: zapRequest });
    await publish(RECEIPT_KIND, [...shared, ...receiptTags], '');
  };

  const answerTo = async (method: string, { invoice, payment_hash: hash }: Record<string, string>) => {
    if (method === 'get_info') return { result: { alias: 'Piggy bank', methods: ['pay_invoice', 'lookup_invoice'] } };
    const bill = [...bills.values()].find(({ paymentHash, text }) => paymentHash === hash || text === invoice);
    const isPaid = bill && paid.includes(bill.paymentHash);
    if (method === 'lookup_invoice') {
      if (script.hidesPayments) return { error: { code: 'NOT_IMPLEMENTED', message: 'lookups are not supported' } };
      if (script.pending) return { result: { type: 'outgoing', state: 'pending' } };
      if (!isPaid || script.knowsOnlyOwn) return { error: { code: 'NOT_FOUND', message: 'no such payment' } };
      return { result: { type: 'outgoing', state: 'settled', preimage: bill.preimage } };
    }
    if (method !== 'pay_invoice') return { error: { code: 'NOT_IMPLEMENTED', message: method } };
    if (script.refuse) return { error: { code: script.refuse, message: 'Not today' } };
    if (!bill || isPaid)
      return { error: { code: 'PAYMENT_FAILED', message: 'no such invoice, or it was paid before' } };
    if (script.pending) return { result: {} };
    await pay(bill);
    if (script.silent) return undefined;
    if (script.lies) return { error: { code: 'INTERNAL', message: 'it failed' } };
    return { result: { preimage: bill.preimage } };
  };

  const seen = new Set<string>();
  const receive = async ({ content, id, pubkey }: NostrEvent) => {
    if (seen.has(id)) return;
    seen.add(id);
    const isOld = content.includes('?iv=');
    const key = nip44.getConversationKey(serviceKey, pubkey);
    const text = isOld ? nip04.decrypt(serviceKey, pubkey, content) : nip44.decrypt(content, key);
    const { method, params } = JSON.parse(text) as { method: string; params: Record<string, string> };
    if (script.delayMs) await new Promise((resolve) => setTimeout(resolve, script.delayMs));
    const answer = await answerTo(method, params);
    if (!answer) return;
    const words = JSON.stringify({ result_type: method, ...answer });
    const sealed = isOld ? nip04.encrypt(serviceKey, pubkey, words) : nip44.encrypt(words, key);
    const tags = [
      ['p', pubkey],
      ['e', id],
    ];
    await publish(ANSWER_KIND, tags, sealed);
  };
  const listen = async (onReady: () => void) => {
    try {
      for await (const [type, , event] of connection.req([{ kinds: [REQUEST_KIND], '#p': [servicePubkey] }])) {
        if (type === 'EOSE') onReady();
        if (type === 'EVENT') receive(event).catch(() => {}); // the client is gone or will ask again
      }
    } catch {
      // The relay was closed, together with the whole network.
    }
  };
  const info = publish(INFO_KIND, [['encryption', 'nip44_v2 nip04']], 'pay_invoice lookup_invoice get_info');

  return {
    url,
    chain: explorer.chain,
    paid,
    ready: Promise.all([info, new Promise<void>((resolve) => void listen(resolve))]),
    script(change = {}) {
      script = change;
    },
    async close() {
      explorer.close();
      server.closeAllConnections();
      await Promise.all([connection.close(), new Promise((resolve) => server.close(resolve))]);
    },
  };
}
