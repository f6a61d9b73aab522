// Query keys of data from explorers. A payment makes all of it outdated.
export const coinsKey = (apis: readonly string[], address: string) => ['bitcoin-utxos', apis, address] as const;
export const balanceKey = (apis: readonly string[], address: string) => ['bitcoin-balance', apis, address] as const;
export const transactionsKey = (apis: readonly string[], address: string) => ['bitcoin-txs', apis, address] as const;
export const CHAIN_QUERIES = [['bitcoin-utxos'], ['bitcoin-balance'], ['bitcoin-txs']] as const;
