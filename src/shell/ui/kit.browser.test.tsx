import '#src/styles/styles.css';
import { run as runAxe } from 'axe-core';
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { KitWithPages } from '#src/boot/kit-with-pages.tsx';
import { runBackHandlers } from '../gestures/back-stack.ts';
import { MemoryRouter } from '../routes/memory-router.fixture.tsx';
import { AppProvider } from '../theme/app-provider.tsx';
import { THEME_PRESETS } from '../theme/presets.ts';
import { Button } from './inputs/button.tsx';
import { ChromeDialogContent, Dialog } from './overlays/dialog.tsx';
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from './menus/dropdown-menu.tsx';
import { notePageFocus } from './focus/focus-return.ts';
import { keepFocusInList } from './focus/keep-focus-in-list.ts';
import KitPage from './kit-page.tsx';
import { Popover, PopoverClose, PopoverContent, PopoverTrigger } from './overlays/popover.tsx';
import { SharedTooltip } from './overlays/shared-tooltip.tsx';
import { toast } from './toasts/toast.ts';
import ToasterView from './toasts/toaster-view.tsx';

const showKit = (kit = <KitPage />) =>
  render(
    <AppProvider storageKey="kit-test">
      {kit}
      <ToasterView />
      <SharedTooltip />
    </AppProvider>,
  );

test('a menu can be used by keyboard, and Escape closes one level and returns the focus', async () => {
  const screen = await showKit();
  const trigger = screen.getByRole('button', { name: 'More options' });
  trigger.element().focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByRole('menuitem', { name: 'Copy link' })).toHaveFocus();
  await userEvent.keyboard('{ArrowDown}');
  await expect.element(screen.getByRole('menuitemcheckbox', { name: 'Notifications' })).toHaveFocus();
  await userEvent.keyboard('Move');
  const inner = screen.getByRole('menuitem', { name: 'Move to' });
  await expect.element(inner).toHaveFocus();
  await userEvent.keyboard('{ArrowRight}');
  await expect.element(screen.getByRole('menuitem', { name: 'Rooftop' })).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await expect.element(inner).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await expect.element(screen.getByRole('menu')).not.toBeInTheDocument();
  await expect.element(trigger).toHaveFocus();
});

test('a context menu opened by keyboard focuses its first item', async () => {
  const screen = await showKit();
  screen.getByRole('button', { name: 'One menu for a list' }).element().focus();
  await userEvent.keyboard('{Shift>}{F10}{/Shift}');
  await expect.element(screen.getByRole('menuitem', { name: 'Reply' })).toHaveFocus();
});

test.each([
  ['Escape', () => userEvent.keyboard('{Escape}')],
  ['Back', async () => expect(runBackHandlers()).toBe(true)],
])('%s closes only the topmost dialog', async (_, close) => {
  const screen = await showKit();
  await screen.getByRole('button', { name: 'Dialog', exact: true }).click();
  await screen.getByRole('button', { name: 'Revoke the link' }).click();
  await expect.element(screen.getByRole('alertdialog')).toBeVisible();
  await close();
  await expect.element(screen.getByRole('alertdialog')).not.toBeInTheDocument();
  await expect.element(screen.getByRole('dialog', { name: 'Invite members' })).toBeVisible();
  await close();
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument();
  expect(runBackHandlers()).toBe(false);
});

test('a dialog returns the focus to the button or menu that opened it', async () => {
  const screen = await showKit();
  for (const name of ['Confirm', 'More options']) {
    const opener = screen.getByRole('button', { name });
    opener.element().focus();
    await userEvent.keyboard('{Enter}');
    if (name === 'More options') await screen.getByRole('menuitem', { name: 'Delete channel' }).click();
    await screen.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click();
    await expect.element(opener).toHaveFocus();
  }
});

test('a dialog opened by a menu in a closed popover returns the focus to the popover’s trigger', async () => {
  const Card = () => {
    const [asked, setAsked] = useState<'card' | 'dialog'>();
    return (
      <div onFocus={notePageFocus}>
        <Popover open={asked === 'card'} onOpenChange={(open) => setAsked(open ? 'card' : undefined)}>
          <PopoverTrigger>Lin</PopoverTrigger>
          <PopoverContent aria-label="Profile">
            <DropdownMenu>
              <DropdownMenuTrigger>More actions</DropdownMenuTrigger>
              <DropdownMenuContent>
                <DropdownMenuItem onSelect={() => setAsked('dialog')}>Kick</DropdownMenuItem>
              </DropdownMenuContent>
            </DropdownMenu>
          </PopoverContent>
        </Popover>
        <Dialog open={asked === 'dialog'} onOpenChange={() => setAsked(undefined)}>
          <ChromeDialogContent title="Kick member?" />
        </Dialog>
      </div>
    );
  };
  const screen = await showKit(<Card />);
  const person = screen.getByRole('button', { name: 'Lin' });
  await person.click();
  await screen.getByRole('button', { name: 'More actions' }).click();
  await screen.getByRole('menuitem', { name: 'Kick' }).click();
  await expect.element(screen.getByRole('dialog', { name: 'Kick member?' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(person).toHaveFocus();
});

test('a dialog opened by a button in a closed popover returns the focus to the popover’s trigger', async () => {
  const Settings = () => {
    const [isAsked, setAsked] = useState(false);
    return (
      <>
        <Popover>
          <PopoverTrigger>Sound</PopoverTrigger>
          <PopoverContent aria-label="Sound">
            <PopoverClose onClick={() => setAsked(true)}>Record</PopoverClose>
          </PopoverContent>
        </Popover>
        <Dialog open={isAsked} onOpenChange={setAsked}>
          <ChromeDialogContent title="Record call" />
        </Dialog>
      </>
    );
  };
  const screen = await showKit(<Settings />);
  const trigger = screen.getByRole('button', { name: 'Sound' });
  await trigger.click();
  await screen.getByRole('button', { name: 'Record' }).click();
  await expect.element(screen.getByRole('dialog', { name: 'Record call' })).toBeVisible();
  await expect.element(screen.getByRole('dialog', { name: 'Sound' })).not.toBeInTheDocument();
  await userEvent.keyboard('{Escape}');
  await expect.element(trigger).toHaveFocus();
});

test('a menu item that removes its own row moves the focus to the next row', async () => {
  const Rows = () => {
    const [rows, setRows] = useState(['Atlas', 'Harbour']);
    return (
      <ul ref={keepFocusInList}>
        {rows.map((row) => (
          <li key={row}>
            <DropdownMenu>
              <DropdownMenuTrigger>{row}</DropdownMenuTrigger>
              <DropdownMenuContent>
                <DropdownMenuItem onSelect={() => setRows(rows.filter((each) => each !== row))}>
                  Remove
                </DropdownMenuItem>
              </DropdownMenuContent>
            </DropdownMenu>
          </li>
        ))}
      </ul>
    );
  };
  const screen = await showKit(<Rows />);
  screen.getByRole('button', { name: 'Atlas' }).element().focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByRole('menuitem', { name: 'Remove' })).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByRole('listitem')).toHaveFocus();
});

test('Escape closes a dialog at the first press, also while a tooltip is shown', async () => {
  const screen = await showKit();
  screen.getByRole('button', { name: 'Dialog', exact: true }).element().focus();
  await userEvent.keyboard('{Enter}');
  const dialog = screen.getByRole('dialog', { name: 'Invite members' });
  await expect.element(dialog).toBeVisible();
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  await expect.element(screen.getByRole('tooltip')).toHaveTextContent('Close');
  await userEvent.keyboard('{Escape}');
  await expect.element(dialog).not.toBeInTheDocument();
});

test('Escape clears a search field before it reaches the page', async () => {
  const screen = await showKit();
  const field = screen.getByRole('searchbox', { name: 'Search members' });
  const heard = vi.fn<(event: KeyboardEvent) => void>();
  document.addEventListener('keydown', heard);
  await field.click();
  await userEvent.keyboard('{Escape}');
  await expect.element(field).toHaveValue('');
  expect(heard).not.toHaveBeenCalled();
  await userEvent.keyboard('{Escape}');
  expect(heard).toHaveBeenCalledOnce();
  document.removeEventListener('keydown', heard);
});

test('a confirmation stays open while its action runs, and shows why it failed', async () => {
  const screen = await showKit();
  await screen.getByRole('button', { name: 'Confirm' }).click();
  const confirm = screen.getByRole('button', { name: 'Log out' });
  await confirm.click();
  await expect.element(confirm).toHaveAttribute('aria-busy', 'true');
  await expect.element(screen.getByRole('alert').filter({ hasText: 'Nothing was changed' })).toBeVisible();
  await screen.getByRole('button', { name: 'Cancel' }).click();
  await expect.element(screen.getByRole('alertdialog')).not.toBeInTheDocument();
});

test('a double click triggers a button with a busy state once, and other buttons twice', async () => {
  const [send, count] = [vi.fn<() => void>(), vi.fn<() => void>()];
  const screen = await showKit(
    <>
      <Button busy={false} onClick={send}>
        Send
      </Button>
      <Button onClick={count}>More</Button>
    </>,
  );
  for (const name of ['Send', 'More']) await screen.getByRole('button', { name }).dblClick();
  expect([send, count].map(({ mock }) => mock.calls.length)).toEqual([1, 2]);
});

test('a toast can be updated in place, but does not return after it was dismissed', async () => {
  const screen = await showKit();
  const upload = toast({ title: 'Uploading', duration: Infinity });
  await expect.element(screen.getByText('Uploading')).toBeVisible();
  upload.update({ title: 'Uploaded', variant: 'success' });
  await expect.element(screen.getByText('Uploaded')).toBeVisible();
  await expect.element(screen.getByText('Uploading')).not.toBeInTheDocument();
  upload.dismiss();
  await expect.element(screen.getByText('Uploaded')).not.toBeInTheDocument();
  upload.update({ title: 'Again' });
  await new Promise((resolve) => setTimeout(resolve, 100));
  await expect.element(screen.getByText('Again', { exact: true })).not.toBeInTheDocument();
});

test('an icon button shows its name in a tooltip on hover and focus', async () => {
  const screen = await showKit();
  // The first movement shows that a mouse is in use. Jumping directly onto the button wouldn't.
  await screen.getByRole('button', { name: 'Confirm' }).hover();
  const button = screen.getByRole('button', { name: 'Search messages' });
  await button.hover();
  await expect.element(screen.getByRole('tooltip')).toHaveTextContent('Search messages');
  await userEvent.keyboard('{Escape}');
  await expect.element(screen.getByRole('tooltip')).not.toBeInTheDocument();
  button.element().focus();
  await expect.element(screen.getByRole('tooltip')).toHaveTextContent('Search messages');
  // The button's name may change when it is pressed, like that of a microphone button.
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByRole('tooltip')).not.toBeInTheDocument();
});

test('a button that regains the focus from a menu shows its tooltip only after keyboard use', async () => {
  const screen = await showKit();
  const opener = screen.getByRole('button', { name: 'More options' });
  const tooltip = screen.getByRole('tooltip');
  opener.element().focus();
  await userEvent.keyboard('{Enter}{Escape}');
  await expect.element(tooltip).toHaveTextContent('More options');
  await opener.click();
  await screen.getByRole('menuitem', { name: 'Copy link' }).click();
  await expect.element(opener).toHaveFocus();
  await new Promise((resolve) => setTimeout(resolve, 50));
  await expect.element(tooltip).not.toBeInTheDocument();
  await opener.click();
  await userEvent.keyboard('{Escape}');
  await expect.element(opener).toHaveFocus();
  await new Promise((resolve) => setTimeout(resolve, 50));
  await expect.element(tooltip).not.toBeInTheDocument();
});

const THEMES: readonly [string, object][] = [
  ['dark', { theme: 'dark' }],
  ['light', { theme: 'light' }],
  ...Object.entries(THEME_PRESETS).map(([key, { colors }]): [string, object] => [
    key,
    { theme: 'custom', customTheme: { colors } },
  ]),
];

test.each(THEMES)('the kit page has no serious accessibility violations in the theme %s', async (_, config) => {
  localStorage.setItem('kit-test', JSON.stringify(config));
  await showKit(
    <MemoryRouter>
      <KitWithPages />
    </MemoryRouter>,
  );
  document.documentElement.setAttribute('data-reduce-motion', '');
  const { violations } = await runAxe(document.body, { resultTypes: ['violations'] });
  const serious = violations.filter(({ impact }) => impact === 'serious' || impact === 'critical');
  expect(serious.flatMap(({ id, nodes }) => nodes.map((node) => `${id}: ${node.html} ${node.failureSummary}`))).toEqual(
    [],
  );
  localStorage.removeItem('kit-test');
});
