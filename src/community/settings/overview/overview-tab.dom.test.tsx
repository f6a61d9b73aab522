import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AdminDevice } from '#src/community/admin/admin-device.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { type CommunityPage, CommunityPageContext } from '#src/community/sync/view/community-page.ts';
import { OverviewTab } from './overview-tab.tsx';

let device: AdminDevice;
beforeEach(async () => {
  device = await AdminDevice.open();
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')));
  vi.stubGlobal('WebSocket', device.socketClass);
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // everything here happens by itself
  signIn(device.owner);
  await device.found();
});
afterEach(async () => {
  vi.unstubAllGlobals();
  await device.close();
});

test('a new description stands there at once, and the button that opened the text box has the focus again', async () => {
  const page = {
    community: device.community,
    // The page hears of a change only later.
    control: await device.state(),
    can: { manageMetadata: true },
    channels: [],
    members: [],
    name: 'Harbour',
  } as unknown as CommunityPage;
  const close = showScreen(
    <CommunityPageContext value={page}>
      <main
        ref={(screen) => {
          if (screen) document.body.append(screen.parentElement!);
        }}
      >
        <OverviewTab />
      </main>
    </CommunityPageContext>,
    device.queryClient,
  );
  const find = <Found extends HTMLElement>(selector: string) =>
    vi.waitFor(() => {
      const found = document.querySelector<Found>(selector);
      expect(found).not.toBeNull();
      return found!;
    }, 5_000);
  const opener = await vi.waitFor(() => {
    const button = [...document.querySelectorAll('button')].find((each) => each.textContent === 'Add a description');
    expect(button).toBeDefined();
    return button!;
  });
  opener.click();
  const field = await find<HTMLTextAreaElement>('textarea');
  Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')!.set!.call(field, 'Boats and ropes');
  field.dispatchEvent(new Event('input', { bubbles: true }));
  (await find('[aria-label="Save"]')).click();
  const pencil = await find('[aria-label="Edit description"]:not(textarea)');
  expect(pencil.parentElement?.textContent).toBe('Boats and ropes');
  await vi.waitFor(() => expect(document.activeElement).toBe(pencil));
  close();
});
