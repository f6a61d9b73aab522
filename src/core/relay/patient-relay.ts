import type { RelayClient, RelayPool, RequestOptions, RequestTurn } from '../contracts/relay.ts';
import type { ReadingPool } from './relay-set-query.ts';

type Relays = Pick<RelayPool, 'relay'>;
type PatientTurn = Exclude<RequestTurn, 'first'>;

/** One patient pool per pool, so that callers can share identical requests. */
const patientPools = { later: new WeakMap<Relays, Relays>(), bulk: new WeakMap<Relays, Relays>() };

/** The same relays, for work that nobody waits for: all other requests go first. */
export function patientPool(pool: ReadingPool, turn?: PatientTurn): ReadingPool;
export function patientPool(pool: Relays, turn?: PatientTurn): Relays;
export function patientPool(pool: Relays & Partial<ReadingPool>, turn: PatientTurn = 'later'): Relays {
  const pools = patientPools[turn];
  const { query } = pool;
  const patient = pools.get(pool) ?? {
    ...(query && {
      query: (...[filters, options]: Parameters<typeof query>) => query.call(pool, filters, { ...options, turn }),
    }),
    relay: (url: string) => patientRelay(pool.relay(url), turn),
  };
  pools.set(pool, patient);
  return patient;
}

export const patientRelay = (relay: RelayClient, turn: PatientTurn = 'later'): RelayClient =>
  relayWith(relay, { turn });

/** The same relay, with these options added to every request. */
export const relayWith = (relay: RelayClient, more: RequestOptions | (() => RequestOptions)): RelayClient => ({
  query: (filters, options) => relay.query(filters, { ...options, ...optionsOf(more) }),
  queryStrict: (filters, options) => relay.queryStrict(filters, { ...options, ...optionsOf(more) }),
  req: (filters, options) => relay.req(filters, { ...options, ...optionsOf(more) }),
  event: (event, options) => relay.event(event, options),
});

const optionsOf = (more: RequestOptions | (() => RequestOptions)): RequestOptions =>
  typeof more === 'function' ? more() : more;
