import '#src/styles/styles.css';
import { useQueryClient } from '@tanstack/react-query';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { ServerScopeProvider } from '#src/accounts/lists/server-profile/server-scope.tsx';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { ProfileCardContext, ProfileCardProvider } from '#src/shell/ui/people/profile-preview-card.tsx';
import { StatusDialogContext } from '#src/shell/ui/people/status-dialog-context.ts';
import { ADA, JONAH, MIRA, renderMessages } from '../../message/message.fixture.tsx';
import { MemberList } from './member-list.tsx';

test('Enter opens a menu below its button, to set the own status or message another member', async () => {
  const onMessage = vi.fn<(pubkey: Pubkey) => void>();
  const { screen } = await renderMessages(
    <StatusDialogContext value={({ open }) => open && <p>How are you?</p>}>
      <div style={{ transform: 'translateY(90px)' }}>
        <MemberList admins={new Map()} members={[ADA, MIRA]} currentUserPubkey={ADA} onMessage={onMessage} />
      </div>
    </StatusDialogContext>,
  );
  const openMenu = async (name: string) => {
    const button = screen.getByRole('button', { name: `Manage ${name}` });
    await expect.element(button).toBeInTheDocument();
    const element = button.element() as HTMLElement;
    element.focus();
    await userEvent.keyboard('{Enter}');
    await expect.element(screen.getByRole('menuitem', { name: 'Mention' })).toBeVisible();
    const { bottom } = element.getBoundingClientRect();
    expect(Math.abs(screen.getByRole('menu').element().getBoundingClientRect().top - bottom)).toBeLessThan(20);
  };
  await openMenu('Mira');
  expect(screen.getByRole('menuitem', { name: 'Set status' }).query()).toBeNull();
  await screen.getByRole('menuitem', { name: 'Message' }).click();
  expect(onMessage).toHaveBeenCalledWith(MIRA);
  await openMenu('Ada');
  expect(screen.getByRole('menuitem', { name: 'Message' }).query()).toBeNull();
  await screen.getByRole('menuitem', { name: 'Set status' }).click();
  await expect.element(screen.getByText('How are you?')).toBeVisible();
});

test('online members are listed with admins first', async () => {
  const { screen } = await renderMessages(
    <MemberList
      admins={new Map([[MIRA, 'admin']])}
      members={[ADA, JONAH, MIRA]}
      presence={new Map([ADA, JONAH, MIRA].map((pubkey) => [pubkey, 'online']))}
    />,
  );
  await expect
    .poll(() =>
      screen
        .getByRole('button', { name: /^Manage/ })
        .all()
        .map((button) => button.element().getAttribute('aria-label')),
    )
    .toEqual(['Manage Mira', 'Manage Ada', 'Manage Jonah']);
});

test('the button of a member without a name is labelled with a part of the key', async () => {
  const people = ['e', 'f'].map((digit) => digit.repeat(64) as Pubkey);
  const { screen } = await renderMessages(<MemberList admins={new Map()} members={people} />);
  await expect.element(screen.getByRole('button', { name: 'Manage Anonymous #eeee' })).toBeVisible();
  await expect.element(screen.getByRole('button', { name: 'Manage Anonymous #ffff' })).toBeVisible();
});

test('a nickname on the server changes the name and position of a member', async () => {
  const relay = 'wss://server.example';
  function Named() {
    const queryClient = useQueryClient();
    const name = () => queryClient.setQueryData(['server-profile', relay, MIRA], { relay, nickname: 'Aaron' });
    return <button onClick={name}>Name</button>;
  }
  const { screen } = await renderMessages(
    <ServerScopeProvider relayUrl={relay}>
      <Named />
      <MemberList admins={new Map()} members={[ADA, JONAH, MIRA]} />
    </ServerScopeProvider>,
  );
  const manage = screen.getByRole('button', { name: /^Manage/ });
  const labels = () => manage.elements().map((button) => button.getAttribute('aria-label'));
  await expect.poll(labels).toEqual(['Manage Ada', 'Manage Jonah', 'Manage Mira']);
  await screen.getByRole('button', { name: 'Name' }).click();
  await expect.poll(labels).toEqual(['Manage Aaron', 'Manage Ada', 'Manage Jonah']);
});

test('members are listed as offline only once presence is complete, and stay in place', async () => {
  const list = (isPresenceWhole: boolean) => (
    <MemberList
      admins={new Map([[MIRA, 'admin']])}
      members={[ADA, JONAH, MIRA]}
      presence={new Map([[ADA, 'online']])}
      isPresenceWhole={isPresenceWhole}
    />
  );
  const { screen, update } = await renderMessages(list(false));
  const texts = () =>
    screen
      .getByRole('button', { name: /·|^Manage/ })
      .elements()
      .map(textOf);
  const textOf = (element: Element) => element.getAttribute('aria-label') ?? element.textContent;
  const people = ['Manage Mira', 'Manage Jonah'];
  await expect.poll(texts).toEqual(['Online · 1', 'Manage Ada', 'Members · 2', ...people]);
  update(list(true));
  await expect.poll(texts).toEqual(['Online · 1', 'Manage Ada', 'Offline · 2', ...people]);
});

test('an open profile card stays in place while its member moves to another group', async () => {
  const list = (presence: ReadonlyMap<Pubkey, 'online'>) => (
    <ProfileCardContext value={() => <p>About Mira</p>}>
      <ProfileCardProvider>
        <div style={{ marginTop: 200 }}>
          <MemberList admins={new Map()} members={[ADA, MIRA]} presence={presence} />
        </div>
      </ProfileCardProvider>
    </ProfileCardContext>
  );
  const { screen, update } = await renderMessages(list(new Map([[MIRA, 'online']])));
  await screen.getByRole('button', { name: 'Mira' }).first().click();
  const card = screen.getByRole('dialog', { name: 'Profile' });
  const top = () => card.element().getBoundingClientRect().top;
  await expect.element(card).toBeVisible();
  await expect.poll(top).toBeGreaterThan(200);
  update(list(new Map()));
  await expect.element(screen.getByText('Offline · 2')).toBeInTheDocument();
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(top()).toBeGreaterThan(200);
});

test('rows are rendered after a fast scroll through the list', async () => {
  const members = Array.from({ length: 300 }, (_, index) => (index + 4_096).toString(16).repeat(16) as Pubkey);
  const { screen } = await renderMessages(
    <div className="flex" style={{ height: 400 }}>
      <MemberList admins={new Map()} members={members} />
    </div>,
  );
  const manage = screen.getByRole('button', { name: /^Manage/ });
  await expect.poll(() => manage.all().length).toBeGreaterThan(0);
  const list = document.querySelector('aside .overflow-y-auto') as HTMLElement;
  list.scrollTop = 7_000;
  const isInView = (button: Element) => {
    const { top } = button.getBoundingClientRect();
    return top > list.getBoundingClientRect().top && top < list.getBoundingClientRect().bottom;
  };
  await expect.poll(() => manage.elements().filter(isInView).length).toBeGreaterThan(3);
});
