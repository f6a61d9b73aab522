// Tests can only connect to this machine. On some machines, looking up the app's default relays takes seconds. Only
// four names are looked up at a time, so `localhost` would have to wait too.
import dns from 'node:dns';
import { isIP } from 'node:net';

const { lookup } = dns;

dns.lookup = ((host: string, ...rest: readonly unknown[]) => {
  const address = host === 'localhost' ? '127.0.0.1' : host;
  // An address needs no lookup, so it doesn't have to wait.
  if (isIP(address)) return Reflect.apply(lookup, dns, [address, ...rest]) as void;
  const error = Object.assign(new Error(`No test looks for ${host}`), { code: 'ENOTFOUND' });
  process.nextTick(rest.at(-1) as (reason: Error) => void, error);
}) as typeof lookup;
