/*
 * Compares reloads of two devices, one of them filled with 50,000 events beforehand.
 */
import { arrive, fillHistory, reload } from '../chat.ts';

const [full, fresh] = await Promise.all([arrive('yuki'), arrive('lin')]);
await fillHistory(full, 50_000);

export default {
  name: 'reload the chat with 50,000 events on the device',
  peer: 'on a device that has a few days',
  atMost: 1.3,
  ours: () => reload(full),
  theirs: () => reload(fresh),
};
