// The relays between this device and a remote signer (NIP-46).
import type { Nip46Client } from '#src/accounts/signers/nip46-client.ts';
import { sleep } from '#src/core/clock.ts';
import { isNativePlatform } from '#src/core/config/platform.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';

/** More are kept only if they come from the signer's own link. */
const MAX_SESSION_RELAYS = 8;
const PROBE_TIMEOUT_MS = 10_000;

/** A signer on another device can't reach localhost, and the phone apps can't open unencrypted sockets. */
export function isUsableSignerRelay(url: string): boolean {
  const host = parseUrl(url)?.hostname;
  if (host === undefined || ['localhost', '127.0.0.1', '[::1]'].includes(host) || host.endsWith('.localhost')) {
    return false;
  }
  return !isNativePlatform() || /^wss:\/\//i.test(url);
}

/**
 * The relays where a signer should answer. If none of them is usable, as on a developer's machine, all are returned.
 */
export function meetingRelays(appRelays: readonly string[]): readonly RelayUrl[] {
  const relays = normalizeRelayList(appRelays);
  const usable = relays.filter(isUsableSignerRelay);
  return usable.length > 0 ? usable : relays;
}

/**
 * Adds the relays that the signer uses to those of the handshake, so that the session survives the loss of any of them.
 */
export async function sessionRelaySet(
  client: Pick<Nip46Client, 'getRelays'>,
  relays: readonly string[],
): Promise<readonly string[]> {
  const reported = await askForRelays(client);
  if (!reported) return relays;
  const known = new Set<string>(normalizeRelayList(relays));
  const session = [...relays];
  for (const url of normalizeRelayList(reported)) {
    if (known.has(url) || !isUsableSignerRelay(url)) continue;
    session.push(url);
    if (session.length >= MAX_SESSION_RELAYS) break;
  }
  syncLog('nip46', `session relay set: ${session.length} relay(s) (${reported.length} reported by bunker)`);
  return session;
}

/** Undefined if there is no answer. Many signers don't support this request. */
async function askForRelays(client: Pick<Nip46Client, 'getRelays'>): Promise<string[] | undefined> {
  const answered = new AbortController();
  try {
    const relays = await Promise.race([client.getRelays(), sleep(PROBE_TIMEOUT_MS, answered.signal)]);
    return relays ? Object.entries(relays).flatMap(([url, use]) => (use?.read || use?.write ? url : [])) : undefined;
  } catch {
    return undefined;
  } finally {
    answered.abort();
  }
}
