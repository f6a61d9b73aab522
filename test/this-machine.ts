// Tests reach nothing but this machine. Some machines look for seconds for the relays that the program knows, four names
// at a time, and meanwhile nobody finds "localhost" either.
import dns from 'node:dns';
import { isIP } from 'node:net';

const { lookup } = dns;

dns.lookup = ((host: string, ...rest: readonly unknown[]) => {
  const address = host === 'localhost' ? '127.0.0.1' : host;
  // An address is its own answer, and waits for nothing.
  if (isIP(address)) return Reflect.apply(lookup, dns, [address, ...rest]) as void;
  const error = Object.assign(new Error(`No test looks for ${host}`), { code: 'ENOTFOUND' });
  process.nextTick(rest.at(-1) as (reason: Error) => void, error);
}) as typeof lookup;
