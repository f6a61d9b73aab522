import { act, type ReactNode } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { RoleFields } from '#src/community/admin/roles/ranked/plan-roles.ts';
import { PERMISSIONS as P } from '#src/community/protocol/roster/permissions.ts';
import type { Role } from '#src/community/protocol/types.ts';
import { RoleEditor } from './legacy/role-editor.tsx';
import { RankedRoleEditor } from './ranked-role-editor.tsx';

let root: Root;
let page: HTMLElement;
beforeEach(() => {
  page = document.body.appendChild(document.createElement('div'));
  root = createRoot(page);
});
afterEach(() => {
  act(() => root.unmount());
  page.remove();
});

const draw = (form: ReactNode) => act(async () => root.render(form));
const box = (label: string) => {
  const name = [...page.querySelectorAll('label span[id]')].find(({ textContent }) => textContent === label);
  return page.querySelector<HTMLButtonElement>(`[role=checkbox][aria-labelledby="${name?.id}"]`)!;
};
const submit = () => act(async () => page.querySelector('form')!.requestSubmit());
const nothing = () => {};
const idle = { error: undefined, saving: false, onCancel: nothing };

test('a permission that the user cannot give can be removed from a role, but not added', async () => {
  const save = vi.fn<(fields: RoleFields) => void>();
  await draw(
    <RankedRoleEditor
      {...idle}
      initial={{ name: 'Warden', color: 0, permissions: P.KICK | P.BAN, extra: { other: 1 } }}
      holders={0}
      mayGive={(bit) => bit === P.PIN_MESSAGES}
      canDelete={false}
      published={0}
      planned={0}
      onSave={save}
      onDelete={nothing}
    />,
  );
  expect([box('Manage roles').disabled, box('Pin messages').disabled, box('Kick members').disabled]).toEqual([
    true,
    false,
    false,
  ]);
  await act(async () => box('Kick members').click());
  expect(box('Kick members').disabled).toBe(true);
  await act(async () => box('Move messages between topics').click());
  await submit();
  expect(save.mock.lastCall?.[0]).toMatchObject({
    name: 'Warden',
    permissions: P.BAN,
    extra: { other: 1, 'app.ostrel.moveMessages': true },
  });
});

test('a template fills in the form of a new role, and the focus stays on the template', async () => {
  const save = vi.fn<(fields: RoleFields) => void>();
  const blank = { name: 'New role', color: 0, permissions: 0n };
  const kicker = { name: 'Kicker', color: 0, permissions: P.KICK | P.BAN };
  const form = (initial: RoleFields) => (
    <RankedRoleEditor
      {...idle}
      initial={initial}
      header={(restart) => (
        <button type="button" onClick={() => restart(kicker)}>
          Kicker
        </button>
      )}
      holders={0}
      mayGive={() => true}
      canDelete={false}
      published={0}
      planned={0}
      onSave={save}
      onDelete={nothing}
    />
  );
  await draw(form(blank));
  const name = page.querySelector('input')!;
  expect([document.activeElement, name.selectionEnd]).toEqual([name, 'New role'.length]);
  const template = page.querySelector('button')!;
  template.focus();
  await act(async () => template.click());
  await draw(form(kicker));
  expect([document.activeElement, name.value]).toEqual([template, 'Kicker']);
  await act(async () => box('Kick members').click());
  await submit();
  expect(save.mock.lastCall?.[0]).toMatchObject({ name: 'Kicker', permissions: P.BAN });
});

test('RoleEditor keeps a role’s deleted channel, and saves black as no colour', async () => {
  const save = vi.fn<(role: Role) => void>();
  const role: Role = {
    roleId: 'a'.repeat(64),
    name: ' Guests ',
    position: 3,
    permissions: 0n,
    scope: { kind: 'channel', channelId: 'c'.repeat(64) },
    color: 0x112233,
    display: true,
  };
  await draw(
    <RoleEditor {...idle} role={role} channels={[]} holders={2} canRevoke={false} onSave={save} onRevoke={nothing} />,
  );
  expect(page.textContent).toContain('has been deleted');
  const picker = page.querySelector<HTMLInputElement>('input[type=color]')!;
  await act(async () => {
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(picker, '#000000');
    picker.dispatchEvent(new Event('input', { bubbles: true }));
  });
  expect(page.textContent).toContain('Pure black');
  await act(async () => box('Display on member list').click());
  await submit();
  const { display: _, ...kept } = role;
  expect(save.mock.lastCall?.[0]).toEqual({
    ...kept,
    name: 'Guests',
    color: 0,
    extra: { 'app.ostrel.moveMessages': false },
  });
});

test('saving a role keeps the changes that others have made while the form was open', async () => {
  const before: Role = {
    roleId: 'a'.repeat(64),
    name: 'Wardens',
    position: 3,
    permissions: P.KICK | P.BAN,
    scope: { kind: 'server' },
    color: 0,
    extra: { 'app.ostrel.moveMessages': true },
  };
  const now: Role = {
    ...before,
    name: 'Stewards',
    color: 0x112233,
    display: true,
    position: 5,
    scope: { kind: 'channel', channelId: 'c'.repeat(64) },
    permissions: P.KICK,
    extra: { 'app.ostrel.moveMessages': false },
  };
  const save = vi.fn<(fields: RoleFields) => void>();
  const common = { ...idle, holders: 0, onSave: save };
  const forms = [
    (role: Role) => <RoleEditor {...common} role={role} channels={[]} canRevoke={false} onRevoke={nothing} />,
    (role: Role) => {
      const rest = { mayGive: () => true, canDelete: false, published: 0, planned: 0, onDelete: nothing };
      return <RankedRoleEditor {...common} {...rest} initial={role} />;
    },
  ];
  for (const form of forms) {
    await draw(form(before));
    await act(async () => box('Pin messages').click());
    await draw(form(now));
    await submit();
    expect(save.mock.lastCall?.[0]).toEqual({
      ...now,
      permissions: P.KICK | P.PIN_MESSAGES,
    });
  }
  expect(save.mock.calls[0]?.[0]).toMatchObject({ position: 5 });
});
