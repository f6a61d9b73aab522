import 'fake-indexeddb/auto';
import { expect, test, vi } from 'vitest';
import { openSignedInDevice } from '#src/community/admin/signed-in-device.fixture.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import { OverviewTab } from './overview-tab.tsx';

test('a saved description is shown immediately, and its edit button has the focus', async () => {
  const device = await openSignedInDevice();
  const page = {
    community: device.community,
    // The page receives changes with a delay.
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
