import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { AppContext, type AppContextValue } from '#src/core/config/app-context.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { coverPage } from '#src/core/sync/page-cover.ts';
import { requestDecryptConsent, resetDecryptConsent } from '#src/accounts/login/decrypt-consent.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { closedDmHides } from './closed-conversations.ts';
import { DecryptConsentGate } from './decrypt-consent-gate.tsx';
import { useClosedDms } from './use-closed-dms.ts';
import { useDmRailPins } from './use-dm-rail-pins.ts';
import { useStartedDms } from './use-started-dms.ts';

const [ANA, BO] = ['a', 'b'].map((letter) => joinPeerKey([letter.repeat(64)])) as [
  ReturnType<typeof joinPeerKey>,
  ReturnType<typeof joinPeerKey>,
];
const root = createRoot(document.body.appendChild(document.createElement('div')));
afterEach(() => {
  act(() => root.render(null));
  resetDecryptConsent();
});

/** Renders a hook. `current` is its last result. */
function draw<Value>(settings: AppContextValue, useValue: () => Value): { readonly current: Value } {
  const drawn = {} as { current: Value };
  function Screen() {
    drawn.current = useValue();
    return null;
  }
  act(() =>
    root.render(
      <AppContext value={settings}>
        <Screen />
      </AppContext>,
    ),
  );
  return drawn;
}

test.each([
  ['true without a latest message', { createdAt: 10 }, undefined, true],
  ['true for the message at which it was closed', { eventId: 'm', createdAt: 10 }, { id: 'm', created_at: 10 }, true],
  ['true if that message has a later date here', { eventId: 'm', createdAt: 10 }, { id: 'm', created_at: 15 }, true],
  ['false for another message of the same second', { eventId: 'm', createdAt: 10 }, { id: 'n', created_at: 10 }, false],
  ['true for an older message that arrives late', { eventId: 'm', createdAt: 10 }, { id: 'n', created_at: 9 }, true],
  ['false for a newer message', { createdAt: 10 }, { created_at: 11 }, false],
  ['false if the closing date is far in the future', { createdAt: 4_102_444_800 }, { created_at: 11 }, false],
  ['false for a conversation that was never closed', undefined, undefined, false],
])('closedDmHides is %s', (_, closed, latest, isHidden) => expect(closedDmHides(closed, latest)).toBe(isHidden));

test('closing a conversation unpins it, and a new message reopens it', () => {
  const settings = settingsOf({ pinnedDms: [ANA, BO] });
  const dms = draw(settings, () => ({ ...useClosedDms(), ...useStartedDms() }));
  act(() => dms.current.close(ANA, { id: 'm', created_at: 10 }));
  expect(settings.getConfig()).toMatchObject({
    pinnedDms: [BO],
    closedDms: { [ANA]: { eventId: 'm', createdAt: 10 } },
  });
  act(() => dms.current.reopenForNewMessages([{ key: ANA, latest: { id: 'm', created_at: 10 } }]));
  expect(dms.current.isClosed(ANA, { id: 'm', created_at: 10 })).toBe(true);
  act(() => dms.current.reopenForNewMessages([{ key: ANA, latest: { id: 'n', created_at: 11 } }]));
  expect(settings.getConfig().closedDms).toEqual({});

  for (let count = 0; count < 51; count++) act(() => dms.current.start(joinPeerKey([String(count)])));
  expect([dms.current.started.length, dms.current.started[0], dms.current.isStarted(joinPeerKey(['50']))]).toEqual([
    50,
    '1',
    true,
  ]);
});

test('a conversation is on the rail only once, even if it is in a folder', () => {
  const other = { type: 'item', key: 't2:x' } as const;
  const settings = settingsOf({
    railLayout: [{ type: 'folder', id: 'f', name: '', keys: [`dm:${ANA}`, 't2:y'] }, other],
  });
  const pins = draw(settings, useDmRailPins);
  act(() => pins.current.addToRail(ANA));
  act(() => pins.current.toggleRail(BO));
  expect(pins.current.railDms).toEqual([BO, ANA]);
  act(() => pins.current.toggleRail(ANA));
  expect(settings.getConfig().railLayout).toEqual([
    { type: 'item', key: `dm:${BO}` },
    { type: 'item', key: 't2:y' },
    other,
  ]);
});

test('requestDecryptConsent resolves once the user answers the dialog', async () => {
  act(() => root.render(<DecryptConsentGate />));
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // the dialog loads asynchronously, outside of `act`
  vi.stubGlobal('fetch', async () => new Response());
  coverPage(); // The page stays covered until the list has rendered, which waits for the messages.
  const answers = Promise.all([requestDecryptConsent(), requestDecryptConsent()]);
  await vi.waitFor(() => expect(findButton('Decrypt my messages')).toBeDefined(), { timeout: 5_000 });
  findButton('Decrypt my messages')!.click();
  expect(await answers).toEqual(['allowed', 'allowed']);
  await vi.waitFor(() => expect(findButton('Not now')).toBeUndefined());
  vi.unstubAllGlobals();
});

const findButton = (text: string) =>
  [...document.querySelectorAll('button')].find(({ textContent }) => textContent === text);
