import '#src/styles/styles.css';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { beforeAll, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { channelScope } from '#src/core/names/wire-scopes.ts';
import { MuteListContext, type MuteListState } from '#src/core/profiles/mute-list-context.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { Link, useLocation } from '#src/shell/routes/router.tsx';
import { EVENT_ID, EXPIRES_AT, SCROLL_ANCHOR } from '#src/chat/timeline/dom-attributes.ts';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import { LastScreens } from './last-screens.tsx';

const COMMUNITY = 'c'.repeat(64);
/** How long this test's room takes to render a channel. */
const DRAWING_MS = 300;
const NUMBERS = Array.from({ length: 40 }, (_, index) => index + 1);
const NOBODY: MuteListState = { mutedPubkeys: new Set(), ready: true, wireReady: true, configReady: true };

const settings = settingsOf();
let mute: (pubkey: string) => void;

function Community({ expiresAt }: { readonly expiresAt: number | undefined }) {
  const name = useLocation().pathname.split('/').at(-1)!;
  const [drawn, setDrawn] = useState('');
  const [muted, setMuted] = useState(NOBODY);
  useEffect(() => {
    mute = (pubkey) => setMuted({ ...NOBODY, mutedPubkeys: new Set([pubkey]) });
  }, []);
  const area = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    area.current?.scrollTo(0, area.current.scrollHeight);
  }, [drawn]);
  useEffect(() => {
    const timer = setTimeout(() => setDrawn(name), DRAWING_MS);
    return () => clearTimeout(timer);
  }, [name]);
  return (
    <MuteListContext value={muted}>
      <div className="relative flex h-150">
        <main className="flex flex-1 flex-col">
          <h1>{name}</h1>
          <section key={name} ref={area} className="flex flex-1 flex-col overflow-auto">
            <div>
              {drawn === name &&
                NUMBERS.map((number) => (
                  <div key={number} {...{ [SCROLL_ANCHOR]: `${name} ${number}` }}>
                    <p className="h-10" {...{ [EVENT_ID]: `${name} ${number}`, [EXPIRES_AT]: expiresAt }}>
                      {name} {number}
                    </p>
                  </div>
                ))}
            </div>
          </section>
          <textarea aria-label={name} />
        </main>
        <LastScreens />
      </div>
    </MuteListContext>
  );
}

async function openAttic(expiresAt?: number) {
  const screen = await render(
    <AppContext value={settings}>
      <MemoryRouter initialEntries={[`/c/${COMMUNITY}/attic`]}>
        {['attic', 'yard'].map((name) => (
          <Link key={name} to={`/c/${COMMUNITY}/${name}`}>
            {name}
          </Link>
        ))}
        <CommunityPageContext value={{ communityId: COMMUNITY } as CommunityPage}>
          <Community expiresAt={expiresAt} />
        </CommunityPageContext>
      </MemoryRouter>
    </AppContext>,
  );
  const room = screen.container.querySelector('main')!;
  const goTo = (name: string) => screen.getByRole('link', { name }).element().dispatchEvent(press());
  const isDrawn = (name: string) => expect.poll(() => room.textContent).toContain(`${name} 40`);
  await isDrawn('attic');
  return { room, goTo, isDrawn, standIn: screen.container.querySelector('[inert]')! };
}

const cardOfMessage = () => Object.assign(document.createElement('div'), { role: 'link' });
const press = () => new MouseEvent('click', { bubbles: true, cancelable: true });
const nextFrames = () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));

beforeAll(() => page.viewport(390, 844));

test('the last screen of a channel is shown immediately, until the channel has rendered', async () => {
  const { goTo, isDrawn, room, standIn } = await openAttic();
  room.querySelector('textarea')!.value = 'a draft';
  goTo('yard');
  expect(standIn.textContent).toBe('');
  await isDrawn('yard');
  // The app also does this for each channel.
  settings.updateConfig((config) => ({ ...config, lastChannelByServer: { [COMMUNITY]: 'yard' } }));

  goTo('attic');
  expect(room.querySelector('h1')!.textContent).toBe('yard');
  expect(standIn.textContent).toContain('attic 40');
  expect(standIn.textContent).not.toContain('attic 1 ');
  expect(standIn.querySelector('textarea')!.value).toBe('a draft');
  const newest = [...standIn.querySelectorAll('p')].at(-1)!.getBoundingClientRect();
  await isDrawn('attic');
  await expect.poll(() => standIn.textContent).toBe('');
  expect([...room.querySelectorAll('p')].at(-1)!.getBoundingClientRect()).toEqual(newest);
});

test('of two navigations within one frame, only the last one is rendered', async () => {
  const { goTo, isDrawn, room, standIn } = await openAttic();
  goTo('yard');
  await isDrawn('yard');
  goTo('attic');
  goTo('yard');
  await nextFrames();
  expect(room.querySelector('h1')!.textContent).toBe('yard');
  await expect.poll(() => standIn.textContent).toBe('');
});

test.each<[string, (room: Element) => unknown, number?]>([
  ['it was scrolled up', (room) => room.querySelector('section')!.scrollTo(0, 0)],
  [
    'it contained a message of another channel',
    (room) => [...room.querySelectorAll('p')].at(-1)!.append(cardOfMessage()),
  ],
  ['the channel has changed', () => announceWireScopes([channelScope('attic')])],
  [
    'the channel changed just before the user left it',
    async (_room) => {
      announceWireScopes([channelScope('attic')]);
      await new Promise((resolve) => setTimeout(resolve, 100));
    },
  ],
  [
    'a setting has changed',
    () => settings.updateConfig((config) => ({ ...config, mutedWords: [...config.mutedWords, 'tea'] })),
  ],
  ['a user has been muted', () => mute('ana')],
  ['the user has signed out', runExitResets],
  ['the size of the window has changed', () => page.viewport(400, 844)],
  ['a message on it has expired', () => {}, 1],
])('the last screen of a channel is not shown if %s', async (_, change, expiresAt) => {
  await page.viewport(390, 844);
  const { goTo, isDrawn, room, standIn } = await openAttic(expiresAt);
  const isBefore = change.length > 0;
  if (isBefore) await change(room);
  goTo('yard');
  await isDrawn('yard');
  if (!isBefore) await change(room);
  await new Promise((resolve) => setTimeout(resolve, 100));
  goTo('attic');
  expect(standIn.textContent).toBe('');
});
