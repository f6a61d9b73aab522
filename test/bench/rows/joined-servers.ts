/*
 * Compares the reloads of two members on the same network: lin, whose list names five servers, and
 * mateo, whose list is empty. The lists must be on the relays before the pages arrive.
 */
import { memberNamed, type MemberName } from '../../network/seed-members.ts';
import { startTestRelay } from '../../network/relay.ts';
import { arrive, openChat, usualReload } from '../chat.ts';

const { network } = await openChat();
const others = await Promise.all([startTestRelay(), startTestRelay(), startTestRelay()]);
others[0].script({ down: true });
const servers = [network.groups.relay, network.groups.workspace, ...others];

async function arriveWith(name: MemberName, urls: readonly string[]) {
  const tags = urls.map((url) => ['r', url]);
  const list = memberNamed(name).sign({ kind: 10_009, created_at: Math.floor(Date.now() / 1_000), content: '', tags });
  for (const relay of network.relays) relay.add(list);
  return arrive(name);
}

const joined = await arriveWith(
  'lin',
  servers.map(({ url }) => url),
);
const alone = await arriveWith('mateo', []);
// Measuring starts only when the page shows its servers, as proof that the list has reached it.
await joined.getByRole('button', { name: 'Servers' }).waitFor();

export default {
  name: 'the first messages of somebody who has joined five servers, one of them dead',
  peer: 'with none',
  atMost: 1.05,
  ours: () => usualReload(joined),
  theirs: () => usualReload(alone),
};
