// The command for the local network: starts it, prints its addresses, and stops it on Ctrl+C.
import { type AppKind, type NetworkInfo, startNetwork } from './network.ts';
import { inBrowsers } from './site-name.ts';
import { HOW_TO_CALL } from './voice.ts';

/**
 * Reads the port base, installs the signal handlers, starts the network and prints what a person
 * needs to use it. The handlers and the start share the network variable, which stays undefined
 * until startNetwork resolves; that tells the handler whether there is something to close.
 */
const DEFAULT_PORT_BASE = 5_170;

export async function runNetwork(app: AppKind): Promise<void> {
  const portBase = Number(process.env.OSTREL_PORT_BASE ?? DEFAULT_PORT_BASE);
  // Text that is no number becomes NaN and fails the integer test. The upper limit leaves 35 ports
  // above the base.
  if (!Number.isInteger(portBase) || portBase < 1_024 || portBase > 65_500) {
    throw new Error('OSTREL_PORT_BASE must be a port number from 1024 to 65500.');
  }
  let isEnding = false;
  const end = () => {
    // A second Ctrl+C must not start another close while the first one runs.
    if (isEnding) return;
    isEnding = true;
    // Otherwise the sockets of open pages would keep the process running for seconds.
    void network?.close().finally(() => process.exit(0));
    // During the start there is no network to close yet, so the process ends at once.
    if (!network) process.exit(0);
  };
  process.on('SIGTERM', end);
  process.on('SIGINT', end);
  let network: Awaited<ReturnType<typeof startNetwork>> | undefined;
  try {
    network = await startNetwork({ portBase, app });
  } catch (error) {
    // Only a taken port gets the hint below; other errors go on to the caller.
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
    console.error(`A port from ${portBase} on is taken. Set OSTREL_PORT_BASE to another number.`);
    process.exit(1);
  }
  console.log(describe(network.info));
}

function describe({ page, appWithForm, relays, media, groups, inviteUrl, members, voice }: NetworkInfo): string {
  const width = Math.max(...members.map(({ name }) => name.length));
  return [
    '',
    `OSTREL runs at ${page}`,
    '',
    'Sign in with one of these keys:',
    ...members.map(({ name, nsec }) => `  ${name.padEnd(width)}  ${nsec}`),
    '',
    ...(appWithForm ? [`Apply with a new key at ${inBrowsers(appWithForm)}`] : []),
    ...(inviteUrl ? [`Join with a new key by ${inBrowsers(inviteUrl)}`] : []),
    `Relays ${relays.join(', ')}; media ${media.join(', ')}`,
    `Groups ${groups.relay}; workspace ${groups.workspace}, invite ${groups.workspaceInvite}`,
    ...(voice ? [] : [HOW_TO_CALL]),
    'Ctrl+C ends everything.',
    '',
  ].join('\n');
}
