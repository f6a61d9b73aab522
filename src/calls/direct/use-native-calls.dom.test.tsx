import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { NOTIFICATION_PLUGIN } from '#src/core/native/notification-service.ts';
import { installPhoneShell } from '#src/core/native/scripted-phone-shell.ts';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { useLocation } from '#src/shell/routes/router.tsx';
import type { DirectCalls } from './direct-calls.ts';
import { newDmCallSecret } from './dm-call-keys.ts';
import { useNativeCalls } from './use-native-calls.ts';

const ANA = 'a'.repeat(64) as Pubkey;
const TOKEN = 'b'.repeat(64);
const { callId, secretHex } = newDmCallSecret();
const ring = { peer: ANA, secret: secretHex, broker: 'https://voice.example' };

test.each([
  ['answered on the phone’s call screen is joined', `?call=${callId}&answer=${TOKEN}`, ['consumed', 'taken']],
  ['ringing on the phone’s call screen rings in the app', `?call=${callId}`, ['peeked', 'shown']],
  ['with an invalid answer token rings in the app', `?call=${callId}&answer=yes`, ['peeked', 'shown']],
  ['whose secret belongs to another call is ignored', `?call=${TOKEN}`, ['peeked']],
])('useNativeCalls: a call %s', async (_, search, expected) => {
  const done: string[] = [];
  const note = (what: string) => () => void done.push(what);
  const peers: string[] = [];
  const shell = installPhoneShell('android', {
    [NOTIFICATION_PLUGIN]: {
      consumeCallAnswer: () => (done.push('consumed'), ring),
      peekCallRing: () => (done.push('peeked'), { ...ring, createdAtMs: nowMs() }),
      setCallPeer: ({ peer }: { peer: string }) => void peers.push(peer),
    },
  });
  const calls = { takeRing: note('taken'), showRing: note('shown') } as unknown as DirectCalls;
  let address = '';
  function Page() {
    const { pathname, search: query } = useLocation();
    address = pathname + query;
    useNativeCalls(calls, ANA);
    return null;
  }
  const root = createRoot(document.createElement('div'));
  const page = (
    <MemoryRouter initialEntries={[`/dm/ana${search}`]}>
      <Page />
    </MemoryRouter>
  );
  await act(async () => root.render(page));
  await expect.poll(() => done).toEqual(expected);
  expect(address).toBe('/dm/ana');
  await act(async () => root.unmount());
  expect([peers[0], peers.at(-1)]).toEqual([ANA, '']);
  shell.remove();
});
