import { expect, test } from 'vitest';
import { sleep } from '#src/core/clock.ts';
import { ringInOneTab } from './ring-in-one-tab.ts';

test('a call that is answered in one tab does not ring in the next one', async () => {
  const callId = crypto.randomUUID();
  const heard: string[] = [];
  const openTab = (name: string) =>
    ringInOneTab(callId, () => {
      heard.push(`${name} rings`);
      return () => heard.push(`${name} stops`);
    });
  const answer = openTab('first');
  openTab('second');
  await expect.poll(() => heard).toEqual(['first rings']);
  answer();
  await sleep(50);
  expect(heard).toEqual(['first rings', 'first stops']);
});
