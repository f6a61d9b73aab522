// Two widely used relay programs. They accept everything until they are restarted with rules.
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type Place, type RealServer, startServer } from './real-servers.ts';

export type RealRelayProgram = 'nostr-rs-relay' | 'rnostr';

export interface RelayRules {
  /** `asked`: the relay asks for a login but doesn't require it. `wanted`: nobody can read or write without one. */
  readonly logins?: 'asked' | 'wanted';
  /** Uses the limits that the program's developers recommend. */
  readonly isLimited?: boolean;
  /** Refuses longer messages. */
  readonly maxChars?: number;
}

export interface RealRelay extends RealServer {
  readonly url: string;
  /** Keeps the events. */
  restart(rules: RelayRules): Promise<void>;
}

/** Each relay's own URL must be the `ws://localhost` that pages use. Otherwise it refuses their logins. */
const SETTINGS: Readonly<Record<RealRelayProgram, (place: Place, rules: RelayRules) => string>> = {
  'nostr-rs-relay': ({ port }, { isLimited, logins, maxChars }) => `
[info]
relay_url = "ws://localhost:${port}/"
[network]
address = "127.0.0.1"
port = ${port}
[authorization]
nip42_auth = ${logins !== undefined}
nip42_dms = ${logins !== undefined}
[limits]
${isLimited ? 'messages_per_sec = 5\nsubscriptions_per_min = 10' : ''}
${maxChars ? `max_event_bytes = ${maxChars}` : ''}`,
  rnostr: ({ folder, port }, { logins, maxChars = 524_288 }) => `
[information]
name = "rnostr"
[data]
path = "${folder}/data"
[network]
host = "127.0.0.1"
port = ${port}
[limitation]
max_message_length = ${maxChars}
max_subscriptions = 20
max_filters = 10
max_limit = 300
[auth]
enabled = ${logins !== undefined}
${logins === 'wanted' ? '[auth.req]\npubkey_blacklist = ["00"]\n[auth.event]\npubkey_blacklist = ["00"]' : ''}`,
};

export async function startRealRelay(program: RealRelayProgram): Promise<RealRelay> {
  const callWith = (rules: RelayRules) => async (place: Place) => {
    const file = join(place.folder, 'config.toml');
    await writeFile(file, SETTINGS[program](place, rules));
    return { args: program === 'rnostr' ? [file] : ['--db', place.folder, '--config', file] };
  };
  const server = await startServer(program, callWith({}));
  return {
    ...server,
    url: `ws://localhost:${server.port}`,
    async restart(rules) {
      await server.stop();
      await server.start(callWith(rules));
    },
  };
}
