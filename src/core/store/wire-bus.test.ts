import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { WIRE_BUS_CHANNEL } from '../names/databases.ts';
import { announceWireScopes, subscribeWireScopes } from './wire-bus.ts';

const heard: string[][] = [];
const sent: unknown[] = [];
let release = () => {};
/** Another tab. */
const otherTab = new BroadcastChannel(WIRE_BUS_CHANNEL);
otherTab.onmessage = ({ data }) => sent.push(data);

beforeAll(() => {
  release = subscribeWireScopes((scopes) => heard.push([...scopes]));
});
beforeEach(() => {
  heard.length = 0;
  sent.length = 0;
});
afterAll(() => {
  release();
  otherTab.close();
});

test('scopes are announced once in a batch, and those of this tab are not sent to others', async () => {
  announceWireScopes(['t2:a', 't2park:x']);
  announceWireScopes(new Set(['t2inv:wrap', 't2:a', 't2ctl:c']));
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  expect(heard).toEqual([['t2:a', 't2park:x', 't2inv:wrap', 't2ctl:c']]);
  expect(sent).toEqual([['t2:a', 't2ctl:c']]);
});

test('scopes from another tab reach subscribers, and are not sent back', async () => {
  otherTab.postMessage(['t2:b', 7]);
  otherTab.postMessage('nonsense');
  await vi.waitFor(() => expect(heard).toEqual([['t2:b']]));
  await new Promise((resolve) => setTimeout(resolve, 60));
  expect(sent).toEqual([]);
});
