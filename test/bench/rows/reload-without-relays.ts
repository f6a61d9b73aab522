/*
 * Fills the device first and stops the relays afterwards, so reloads depend on the store.
 */
import { arrive, fillHistory, reload, stopRelays } from '../chat.ts';

const page = await arrive('sven');
await fillHistory(page, 50_000);
await stopRelays();

export default {
  name: 'reload it while no relay answers',
  peer: 'the second that it may take',
  atMost: 1,
  ours: () => reload(page),
  theirs: () => 1_000,
};
