// A bitcoin blockchain with a single node, and its block explorer. If this machine has `check-transaction`, it checks
// transactions with the bitcoin network's own code.
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { Address, OutScript, Transaction } from '@scure/btc-signer';
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { BoundedMap } from '#src/core/bounded-map.ts';
import { findOnPath } from '../on-path.ts';

/** How the explorer behaves. Tests change it while it runs. Fields that are undefined mean correct behaviour. */
export interface ExplorerScript {
  readonly delayMs?: number;
  /** Refuses transactions with this reason. */
  readonly refuse?: string;
  /** Accepts transactions but never answers, and doesn't report them to anybody. */
  readonly silent?: boolean;
  /** Accepts transactions but answers with an error. */
  readonly lies?: boolean;
  /** No new blocks are mined. */
  readonly pausesBlocks?: boolean;
}

interface Output {
  readonly scriptpubkey: string;
  readonly scriptpubkey_address: string;
  readonly value: number;
}

interface Spent {
  readonly txid: string;
  readonly vout: number;
  readonly prevout: Output;
}

interface Mined {
  readonly txid: string;
  readonly vin: readonly Spent[];
  readonly vout: readonly Output[];
  /** In seconds. Undefined until the transaction is in a block. */
  blockTime?: number;
  /** Explorers have dropped the transaction, but miners still have it. */
  isHidden?: boolean;
}

export interface Answer {
  readonly status: number;
  readonly body: unknown;
}

const USD_A_BTC = 50_000;
const FEES = { 1: 12, 3: 6, 6: 3, 144: 1, 504: 1 };
const LOWEST_RATE = 1;
const DUST = 330;

/** Parsed transactions, by their hex. Tests send the same ones thousands of times. */
const read = new BoundedMap<string, ReturnType<typeof parseTransaction>>(1_000);

const readTransaction = (hex: string) => read.recall(hex, () => parseTransaction(hex));

function parseTransaction(hex: string) {
  const transaction = Transaction.fromRaw(hexToBytes(hex), { allowUnknownOutputs: true });
  const inputs = Array.from({ length: transaction.inputsLength }, (_, at) => {
    const { index = 0, txid } = transaction.getInput(at);
    return { txid: bytesToHex(txid!), vout: index };
  });
  const vout = Array.from({ length: transaction.outputsLength }, (_, at): Output => {
    const { amount = 0n, script } = transaction.getOutput(at);
    const address = Address().encode(OutScript.decode(script!));
    return { scriptpubkey: bytesToHex(script!), scriptpubkey_address: address, value: Number(amount) };
  });
  return { txid: transaction.id, inputs, vout, vsize: transaction.vsize };
}

export class BitcoinChain {
  readonly #transactions = new Map<string, Mined>();
  readonly #judge: string | undefined;
  #funded = 0;

  /** `judge` is the path of a program that checks transactions. */
  constructor(judge?: string) {
    this.#judge = judge;
  }

  /** In the order in which they arrived. */
  get transactions(): readonly Mined[] {
    return [...this.#transactions.values()];
  }

  /** Gives an address coins that were mined a day ago. */
  fund(address: string, ...values: readonly number[]): void {
    const txid = (++this.#funded).toString(16).padStart(64, 'f');
    const scriptpubkey = bytesToHex(OutScript.encode(Address().decode(address)));
    const vout = values.map((value) => ({ scriptpubkey, scriptpubkey_address: address, value }));
    this.#transactions.set(txid, { txid, vin: [], vout, blockTime: Math.floor(Date.now() / 1000) - 86_400 });
  }

  /** Puts all waiting transactions into a block. If two spend the same output, the first one wins. */
  mine(): void {
    for (const transaction of this.transactions) {
      const isSpent = ({ txid, vout }: Spent) =>
        this.transactions.some(({ blockTime, vin }) => blockTime && vin.some(isSame(txid, vout)));
      const isLate = transaction.vin.some((spent) => !this.#transactions.get(spent.txid)?.blockTime || isSpent(spent));
      if (!transaction.blockTime && isLate) this.#transactions.delete(transaction.txid);
      else transaction.blockTime ??= Math.floor(Date.now() / 1000);
      transaction.isHidden = false;
    }
  }

  /** Explorers drop transactions with low fees, while miners keep them. */
  hide(txid: string): void {
    const transaction = this.#transactions.get(txid);
    if (transaction && !transaction.blockTime && this.#isLast(transaction)) transaction.isHidden = true;
  }

  /** Full nodes drop waiting transactions, unless another waiting one spends their outputs. */
  forget(txid: string): void {
    const transaction = this.#transactions.get(txid);
    if (transaction && !transaction.blockTime && this.#isLast(transaction)) this.#transactions.delete(txid);
  }

  /**
   * Adds a transaction to the mempool, where it replaces others that spend the same outputs and pay less. Rejects with
   * the reason that a node would give.
   */
  async take(hex: string): Promise<string> {
    const { inputs, txid, vout, vsize } = readTransaction(hex);
    const known = this.#transactions.get(txid);
    if (known?.isHidden) throw new Error('mempool min fee not met');
    if (known) throw new Error(known.blockTime ? 'Transaction already in block chain' : 'txn-already-in-mempool');
    const vin = inputs.map((spent): Spent => {
      const prevout = this.#shown(spent.txid)?.vout[spent.vout];
      if (!prevout || this.#spenderOf(spent.txid, spent.vout)?.blockTime)
        throw new Error('bad-txns-inputs-missingorspent');
      return { ...spent, prevout };
    });
    if (vout.some(({ value }) => value < DUST)) throw new Error('dust');
    const fee = feeOf({ vin, vout });
    if (fee < vsize * LOWEST_RATE) throw new Error('min relay fee not met');
    const rivals = vin.flatMap((spent) => this.#spenderOf(spent.txid, spent.vout) ?? []);
    const isBetter = rivals.every((rival) => fee > feeOf(rival) && this.#isLast(rival));
    if (!isBetter) throw new Error('txn-mempool-conflict');
    for (const rival of rivals) this.forget(rival.txid);
    if (this.#judge) {
      const spent = vin.map(({ prevout: { scriptpubkey, value } }) => `${value}:${scriptpubkey}`);
      await promisify(execFile)(this.#judge, [hex, ...spent]);
    }
    this.#transactions.set(txid, { txid, vin, vout });
    return txid;
  }

  /** The explorer's answer to a request for this path, relative to its own URL. */
  ask(path: string): Answer {
    const [kind, id = '', what, vout] = path.split('/').filter(Boolean);
    if (path === '/fee-estimates') return { status: 200, body: FEES };
    if (path === '/v1/prices') return { status: 200, body: { USD: USD_A_BTC } };
    if (kind === 'tx' && what === 'outspend') {
      const spender = this.#spenderOf(id, Number(vout));
      return {
        status: 200,
        body: spender ? { spent: true, txid: spender.txid, status: statusOf(spender) } : { spent: false },
      };
    }
    const transaction = this.#shown(id);
    if (kind === 'tx' && transaction) return { status: 200, body: toJson(transaction) };
    if (kind === 'address') return { status: 200, body: this.#askAddress(id, what) };
    return { status: 404, body: 'Not found' };
  }

  #askAddress(address: string, what: string | undefined): unknown {
    const own = this.transactions.filter(
      ({ isHidden, vin, vout }) =>
        !isHidden &&
        [...vin.map(({ prevout }) => prevout), ...vout].some((output) => output.scriptpubkey_address === address),
    );
    if (what === 'txs') return own.map(toJson).toReversed();
    if (what === 'utxo') {
      return own.flatMap((transaction) =>
        transaction.vout.flatMap(({ scriptpubkey_address: owner, value }, vout) =>
          owner === address && !this.#spenderOf(transaction.txid, vout)
            ? [{ txid: transaction.txid, vout, value, status: statusOf(transaction) }]
            : [],
        ),
      );
    }
    const statsOf = (transactions: readonly Mined[]) => ({
      funded_txo_sum: sumOf(transactions.flatMap(({ vout }) => vout).filter(isAt(address))),
      spent_txo_sum: sumOf(transactions.flatMap(({ vin }) => vin.map(({ prevout }) => prevout)).filter(isAt(address))),
      tx_count: transactions.length,
    });
    return {
      chain_stats: statsOf(own.filter(({ blockTime }) => blockTime)),
      mempool_stats: statsOf(own.filter(({ blockTime }) => !blockTime)),
    };
  }

  readonly #isLast = ({ txid, vout }: Mined): boolean => vout.every((_, at) => !this.#spenderOf(txid, at));

  #shown(txid: string): Mined | undefined {
    const transaction = this.#transactions.get(txid);
    return transaction?.isHidden ? undefined : transaction;
  }

  #spenderOf(txid: string, vout: number): Mined | undefined {
    return this.transactions.find(({ isHidden, vin }) => !isHidden && vin.some(isSame(txid, vout)));
  }
}

const isSame = (txid: string, vout: number) => (spent: Spent) => spent.txid === txid && spent.vout === vout;

const BLOCK_MS = 5_000;

/** The local network's explorer. Blocks are mined automatically, and `scriptNow` returns its current behaviour. */
export function startExplorer(scriptNow: () => ExplorerScript) {
  const chain = new BitcoinChain(findOnPath('check-transaction'));
  const blocks = setInterval(() => {
    if (!scriptNow().pausesBlocks) chain.mine();
  }, BLOCK_MS).unref();
  return {
    chain,
    close: () => clearInterval(blocks),
    /** `body` is a transaction that was sent. Undefined if the explorer doesn't answer. */
    async answer(path: string, body: string | undefined): Promise<Answer | undefined> {
      const { delayMs = 0, lies, refuse, silent } = scriptNow();
      if (delayMs) await new Promise((resolve) => setTimeout(resolve, delayMs));
      if (body === undefined) return silent && path.startsWith('/tx/') ? undefined : chain.ask(path);
      if (refuse) return { status: 400, body: refuse };
      try {
        const txid = await chain.take(body);
        if (silent) return undefined;
        return lies ? { status: 400, body: 'it failed' } : { status: 200, body: txid };
      } catch (error) {
        if (silent) return undefined;
        return { status: 400, body: `sendrawtransaction RPC error: ${error instanceof Error ? error.message : ''}` };
      }
    },
  };
}

const isAt =
  (address: string) =>
  ({ scriptpubkey_address: owner }: Output): boolean =>
    owner === address;
const sumOf = (outputs: readonly Output[]): number => outputs.reduce((sum, { value }) => sum + value, 0);
const feeOf = ({ vin, vout }: Pick<Mined, 'vin' | 'vout'>): number =>
  sumOf(vin.map(({ prevout }) => prevout)) - sumOf(vout);
const statusOf = ({ blockTime }: Mined) => ({ confirmed: blockTime !== undefined, block_time: blockTime });
const toJson = (transaction: Mined) => {
  const { txid, vin, vout } = transaction;
  return { txid, vin, vout, status: statusOf(transaction) };
};
