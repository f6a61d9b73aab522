// Requests to block explorers (Esplora's HTTP API). They are asked one after another until one answers.
import { deviceMs } from '#src/core/clock.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import {
  flag,
  isRecord,
  list,
  number,
  object,
  optional,
  type Shape,
  text,
  valueOf,
  where,
  WRONG,
} from '#src/core/shapes.ts';
import { withoutTrailing } from '#src/core/without-trailing.ts';
import { parseSats, type Sats, satsOf } from '../amounts.ts';

const TIMEOUT_MS = 15_000;
/** For the body of an answer. Slow networks may take long, but not forever. */
const BODY_TIMEOUT_MS = 30_000;
const FIRST_COOLDOWN_MS = 30_000;
const MAX_COOLDOWN_MS = 300_000;
/** Statuses that mean that the explorer is busy or broken, whatever was requested. */
const FAILURES: readonly number[] = [408, 425, 429, 500, 502, 503, 504];
const NOT_FOUND = 404;
const MAX_FEE_RATE = 5_000;

interface Cooldown {
  readonly retryAtMs: number;
  readonly failures: number;
}

/** By explorer. One that has failed is asked last for a while. */
const cooldowns = new Map<string, Cooldown>();

interface ExplorerCause {
  readonly url: string;
  readonly reason: string;
}

class EsploraAllEndpointsFailedError extends Error {
  override readonly name = 'EsploraAllEndpointsFailedError';
  readonly urls: readonly string[];
  readonly causes: readonly ExplorerCause[];

  constructor(urls: readonly string[], causes: readonly ExplorerCause[]) {
    const reasons = causes.map(({ reason, url }) => `${url} → ${reason}`).join('; ');
    super(`All Esplora endpoints failed: ${reasons || '(none available)'}`);
    this.urls = urls;
    this.causes = causes;
  }
}

interface EsploraRequest extends RequestInit {
  readonly timeoutMs?: number;
  /** Statuses that pass the request to the next explorer, without counting as a failure. */
  readonly skipStatuses?: readonly number[];
  /** Further statuses that count as a failure. */
  readonly retryStatuses?: readonly number[];
}

/** Resolves to the first proper answer, even if that is an error status. */
export async function esploraFetch(
  apis: readonly string[],
  path: string,
  { retryStatuses = [], signal, skipStatuses = [], timeoutMs = TIMEOUT_MS, ...init }: EsploraRequest = {},
): Promise<Response> {
  const causes: ExplorerCause[] = [];
  signal?.throwIfAborted();
  for (const url of inOrder(apis.map((api) => withoutTrailing(api, '/')))) {
    let reason: string;
    try {
      const response = await fetchWithin(timeoutMs, url + path, { ...init, signal: signal ?? null });
      const { ok, status } = response;
      const isSkipped = !ok && skipStatuses.includes(status);
      const isRefused = !ok && !isSkipped && (FAILURES.includes(status) || retryStatuses.includes(status));
      const isFailure = isRefused || (ok && !init.method && isPage(response));
      if (!isSkipped && !isFailure) {
        cooldowns.delete(url);
        return response;
      }
      reason = isSkipped ? `HTTP ${status} (skipped)` : `HTTP ${status}`;
      if (isFailure) coolDown(url);
    } catch (error) {
      signal?.throwIfAborted();
      reason =
        error instanceof DOMException && error.name === 'TimeoutError'
          ? `timeout after ${timeoutMs}ms`
          : reasonOf(error);
      coolDown(url);
    }
    causes.push({ url, reason });
  }
  throw new EsploraAllEndpointsFailedError(apis, causes);
}

/** Whether the answer is a web page. Then the URL lacks its last part, or isn't an explorer's. */
const isPage = ({ headers }: Response): boolean => headers.get('Content-Type')?.startsWith('text/html') === true;

/** The timeout applies until the answer begins. */
async function fetchWithin(timeoutMs: number, url: string, init: RequestInit): Promise<Response> {
  const timeout = new AbortController();
  const timer = setTimeout(() => timeout.abort(new DOMException('', 'TimeoutError')), timeoutMs);
  const signal = init.signal ? AbortSignal.any([init.signal, timeout.signal]) : timeout.signal;
  try {
    const response = await fetch(url, { ...init, referrerPolicy: 'no-referrer', signal });
    setTimeout(() => timeout.abort(new DOMException(`${url} stopped answering`, 'TimeoutError')), BODY_TIMEOUT_MS);
    return response;
  } finally {
    clearTimeout(timer);
  }
}

function inOrder(urls: readonly string[]): readonly string[] {
  const isCooling = (url: string) => (cooldowns.get(url)?.retryAtMs ?? 0) > deviceMs();
  return [...urls.filter((url) => !isCooling(url)), ...urls.filter(isCooling)];
}

function coolDown(url: string): void {
  const failures = (cooldowns.get(url)?.failures ?? 0) + 1;
  const pauseMs = Math.min(FIRST_COOLDOWN_MS * 2 ** (failures - 1), MAX_COOLDOWN_MS);
  cooldowns.set(url, { failures, retryAtMs: deviceMs() + pauseMs });
}

const sats: Shape<Sats> = (input) => parseSats(input) ?? WRONG;
const txid = where(text, isHex64);

const coin = object({ txid, vout: number, value: sats });
const stats = object({ funded_txo_sum: number, spent_txo_sum: number });
const balance = object({ chain_stats: stats, mempool_stats: stats });
const output = object({ scriptpubkey_address: optional(text), value: number });
const transaction = object({
  txid,
  vin: list(object({ prevout: optional((input) => (input === null ? undefined : output(input))) })),
  vout: list(output),
  status: object({ confirmed: flag, block_time: optional(number) }),
});

/** An unspent output. */
export type Coin = Readonly<{ txid: string; vout: number; value: Sats }>;

export interface AddressBalance {
  readonly totalBalance: number;
  /** Not in a block yet. Negative if coins are leaving. */
  readonly pendingBalance: number;
}

export interface WalletTransaction {
  readonly txid: string;
  /** Never negative. */
  readonly amount: number;
  readonly type: 'receive' | 'send';
  /** Time of its block, in seconds. */
  readonly timestamp?: number | undefined;
}

export interface FeeEstimates {
  readonly fastestFee: number;
  readonly halfHourFee: number;
  readonly hourFee: number;
  readonly economyFee: number;
}

export async function fetchBitcoinBalance(
  address: string,
  apis: readonly string[],
  signal?: AbortSignal,
): Promise<AddressBalance> {
  const found = await ask(apis, `/address/${address}`, { shape: balance, signal, what: 'balance' });
  const [chain, pending] = [found.chain_stats, found.mempool_stats].map(
    ({ funded_txo_sum: funded, spent_txo_sum: spent }) => funded - spent,
  ) as [number, number];
  return { pendingBalance: pending, totalBalance: chain + pending };
}

export async function fetchBitcoinTransactions(
  address: string,
  apis: readonly string[],
  signal?: AbortSignal,
): Promise<readonly WalletTransaction[]> {
  const found = await ask(apis, `/address/${address}/txs`, { shape: list(transaction), signal, what: 'transactions' });
  return found.map(({ status, txid: id, vin, vout }) => {
    const received = sumAt([address], vout);
    const net = received - sumAt([address], spentOutputs(vin));
    return { txid: id, amount: Math.abs(net), type: net < 0 ? 'send' : 'receive', timestamp: status.block_time };
  });
}

export const fetchUtxos = (address: string, apis: readonly string[], signal?: AbortSignal): Promise<readonly Coin[]> =>
  ask(apis, `/address/${address}/utxo`, { shape: list(coin), signal, what: 'UTXOs' });

export async function fetchFeeEstimates(apis: readonly string[], signal?: AbortSignal): Promise<FeeEstimates> {
  const byBlocks = await ask(apis, '/fee-estimates', { shape: anyRecord, signal, what: 'fee estimates' });
  const rateWithin = (blocks: number) => {
    const rate = Number(byBlocks[blocks]);
    return rate >= 1 && Number.isFinite(rate) ? Math.min(Math.ceil(rate), MAX_FEE_RATE) : 1;
  };
  return {
    fastestFee: rateWithin(1),
    halfHourFee: rateWithin(3),
    hourFee: rateWithin(6),
    economyFee: rateWithin(144),
  };
}

/** In dollars. Not all explorers provide it. */
export async function fetchBtcPrice(apis: readonly string[], signal?: AbortSignal): Promise<number> {
  const prices = await ask(apis, '/v1/prices', {
    shape: object({ USD: where(number, (price) => price > 0) }),
    signal,
    skipStatuses: [NOT_FOUND],
    what: 'BTC price',
  });
  return prices.USD;
}

/** The amounts that a transaction has moved, and whether it is in a block. */
export interface MovedCoins {
  readonly isConfirmed: boolean;
  spentFrom(addresses: readonly string[]): Sats;
  paidTo(addresses: readonly string[]): Sats;
}

interface TransactionSearch {
  readonly found?: MovedCoins;
  /** Number of explorers that answered that they don't have it. */
  readonly denials: number;
}

/** Rejects only if the signal is aborted. */
export async function findTransaction(
  apis: readonly string[],
  id: string,
  signal?: AbortSignal,
): Promise<TransactionSearch> {
  let denials = 0;
  for (const api of apis) {
    try {
      const response = await esploraFetch([api], `/tx/${id}`, { signal: signal ?? null });
      const found = response.ok ? valueOf(transaction, await response.json()) : undefined;
      if (found?.txid === id) {
        const moved: MovedCoins = {
          isConfirmed: found.status.confirmed,
          spentFrom: (addresses) => satsOf(sumAt(addresses, spentOutputs(found.vin))),
          paidTo: (addresses) => satsOf(sumAt(addresses, found.vout)),
        };
        return { found: moved, denials };
      }
      if (response.status === NOT_FOUND) denials++;
    } catch {
      signal?.throwIfAborted();
    }
  }
  return { denials };
}

const spending = object({ spent: flag, txid: optional(txid), status: optional(object({ confirmed: flag })) });

/**
 * The id of the transaction that has spent this coin in a block. Undefined if there is none, or if no explorer answers.
 */
export async function findSpender(
  apis: readonly string[],
  { txid: id, vout }: Pick<Coin, 'txid' | 'vout'>,
): Promise<string | undefined> {
  try {
    const found = await ask(apis, `/tx/${id}/outspend/${vout}`, { shape: spending, what: 'outspend' });
    return found.status?.confirmed ? found.txid : undefined;
  } catch {
    return undefined;
  }
}

interface Question<Value> {
  readonly shape: Shape<Value>;
  /** For the error message. */
  readonly what: string;
  readonly signal?: AbortSignal | undefined;
  readonly skipStatuses?: readonly number[];
}

const anyRecord: Shape<Record<string, unknown>> = (input) => (isRecord(input) ? input : {});

async function ask<Value>(
  apis: readonly string[],
  path: string,
  { shape, signal, skipStatuses = [], what }: Question<Value>,
): Promise<Value> {
  const retryStatuses = skipStatuses.length > 0 ? [] : [NOT_FOUND];
  const response = await esploraFetch(apis, path, { retryStatuses, signal: signal ?? null, skipStatuses });
  const answer = response.ok ? valueOf(shape, await response.json()) : undefined;
  if (answer === undefined) throw new Error(`Failed to fetch ${what}`);
  return answer;
}

interface Output {
  readonly scriptpubkey_address?: string | undefined;
  readonly value: number;
}

const spentOutputs = (inputs: readonly { readonly prevout?: Output | undefined }[]): readonly Output[] =>
  inputs.flatMap(({ prevout }) => prevout ?? []);

const sumAt = (addresses: readonly string[], outputs: readonly Output[]): number =>
  outputs
    .filter(({ scriptpubkey_address: address }) => address !== undefined && addresses.includes(address))
    .reduce((sum, { value }) => sum + value, 0);
