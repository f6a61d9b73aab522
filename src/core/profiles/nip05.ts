/** A NIP-05 address, with which a domain vouches for an account. */
export interface Nip05 {
  readonly name: string;
  readonly domain: string;
  readonly address: string;
  /** Only the domain if the name is "_". */
  readonly display: string;
}

export function parseNip05(text: string): Nip05 | undefined {
  const address = text.trim().replace(/^@/, '');
  const at = address.indexOf('@');
  const name = at < 0 ? '_' : address.slice(0, at);
  const domain = address.slice(at + 1).toLowerCase();
  if (!/^[a-z0-9._-]+$/i.test(name) || !/^[a-z0-9-]+(\.[a-z0-9-]+)+$/.test(domain)) return undefined;
  return { name, domain, address: `${name}@${domain}`, display: name === '_' ? domain : `${name}@${domain}` };
}
