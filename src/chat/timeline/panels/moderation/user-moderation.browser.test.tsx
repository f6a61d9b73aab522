import '#src/styles/styles.css';
import { Crown, UserMinus } from 'lucide-react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import { ADA, MIRA, renderMessages } from '../../message/message.fixture.tsx';
import { DROPDOWN_PARTS } from './menu-section.tsx';
import { ModerationActionsMenu } from './moderation-menu-section.tsx';
import type { ModerationAction } from './types.ts';
import { UserModerationContext } from './user-moderation-context.ts';
import { useUserModeration } from './use-user-moderation.tsx';

function PersonMenu({ pubkey }: { readonly pubkey: string }) {
  const { actions, dialogs } = useUserModeration(pubkey);
  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger>Menu</DropdownMenuTrigger>
        <DropdownMenuContent>
          <DropdownMenuItem>Mention</DropdownMenuItem>
          <ModerationActionsMenu parts={DROPDOWN_PARTS} actions={actions} />
        </DropdownMenuContent>
      </DropdownMenu>
      {dialogs}
    </>
  );
}

async function openMenu(pubkey: string, ofPage: readonly ModerationAction[] = [], blocked: readonly string[] = []) {
  const mutes = { mutedPubkeys: new Set(blocked), ready: true, wireReady: true, configReady: true };
  const { screen } = await renderMessages(
    <MuteListContext value={mutes}>
      <UserModerationContext value={{ actionsFor: () => ofPage }}>
        <PersonMenu pubkey={pubkey} />
      </UserModerationContext>
    </MuteListContext>,
  );
  const open = () => screen.getByRole('button', { name: 'Menu' }).click();
  await open();
  return { open, section: screen.getByRole('menuitem', { name: 'Moderation' }), screen };
}

test('an action with consequences lists them first, and runs after confirmation', async () => {
  await page.viewport(900, 600);
  const onSelect = vi.fn<() => void>();
  const kick: ModerationAction = {
    id: 'kick',
    label: 'Remove',
    icon: UserMinus,
    destructive: true,
    confirm: {
      title: 'Remove Mira?',
      icon: UserMinus,
      confirmLabel: 'Remove member',
      consequences: ['They can join again'],
    },
    onSelect,
  };
  const { open, screen, section } = await openMenu(MIRA, [kick]);
  const choose = async (answer: string) => {
    await expect.element(screen.getByRole('menu')).toHaveFocus();
    // The mouse pointer is still over the menu, so the arrow keys could start anywhere.
    (section.element() as HTMLElement).focus();
    await userEvent.keyboard('{ArrowRight}');
    await expect.element(screen.getByRole('menuitem', { name: 'Remove' })).toHaveFocus();
    await userEvent.keyboard('{Enter}');
    await expect.element(screen.getByText('They can join again')).toBeVisible();
    await screen.getByRole('button', { name: answer }).click();
    await expect.element(screen.getByRole('alertdialog')).not.toBeInTheDocument();
  };
  await choose('Cancel');
  expect(onSelect).not.toHaveBeenCalled();
  await open();
  await choose('Remove member');
  expect(onSelect).toHaveBeenCalledOnce();
});

test('on a phone, the moderation section expands inside the menu, with block and report last', async () => {
  await page.viewport(390, 600);
  const promote: ModerationAction = { id: 'make-admin', label: 'Make admin', icon: Crown, onSelect: () => {} };
  const { section, screen } = await openMenu(MIRA, [promote], [MIRA]);
  await section.click();
  const names = () =>
    screen
      .getByRole('menuitem')
      .elements()
      .map((item) => item.textContent);
  expect(names()).toEqual(['Mention', 'Moderation', 'Make admin', 'Unblock person', 'Report person']);
  await section.click();
  expect(names()).toEqual(['Mention', 'Moderation']);
});

test('the user’s own menu has no moderation section if there are no actions', async () => {
  const { section, screen } = await openMenu(ADA);
  await expect.element(screen.getByRole('menuitem', { name: 'Mention' })).toBeVisible();
  expect(section.query()).toBeNull();
});
