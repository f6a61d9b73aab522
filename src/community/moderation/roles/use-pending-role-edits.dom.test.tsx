import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { MemberRolesChange } from '#src/community/admin/roles/edits/member-roles.ts';
import type { Grant } from '#src/community/protocol/types.ts';
import { usePendingRoleEdits } from './use-pending-role-edits.ts';

const member = 'a'.repeat(64) as Pubkey;
const [painter, gardener, guard] = ['1', '2', '3'].map((digit) => digit.repeat(64)) as [string, string, string];

test('concurrent changes to a member’s roles by two moderators are both kept and shown', async () => {
  const writes: { readonly change: MemberRolesChange['change']; readonly end: (error?: Error) => void }[] = [];
  const save = ({ change }: MemberRolesChange) =>
    new Promise<void>((resolve, reject) => {
      writes.push({ change, end: (error) => (error ? reject(error) : resolve()) });
    });
  let edits!: ReturnType<typeof usePendingRoleEdits>;
  function Member({ grants }: { readonly grants: readonly Grant[] }) {
    edits = usePendingRoleEdits(grants, save);
    return edits.rolesFor(member).join();
  }
  const page = document.createElement('div');
  const root = createRoot(page);
  const read = (...roleIds: string[]) => act(async () => root.render(<Member grants={[{ member, roleIds }]} />));
  const shown = () => page.textContent!.split(',');

  await read(painter);
  let given!: Promise<boolean>;
  await act(async () => void (given = edits.toggle(member, gardener, true)));
  expect(shown()).toEqual([painter, gardener]);
  expect(await edits.toggle(member, gardener, true)).toBe(false);

  await read(guard);
  expect(shown()).toEqual([guard, gardener]);
  expect(writes.map(({ change }) => change([guard]))).toEqual([[guard, gardener]]);
  await act(async () => writes[0]!.end());
  expect([await given, shown()]).toEqual([true, [guard, gardener]]);
  await read(guard, gardener);
  await read(guard);
  expect(shown()).toEqual([guard]);

  let refusal: unknown;
  await act(async () => void edits.toggle(member, guard, false).catch((error: unknown) => (refusal = error)));
  await act(async () => writes[1]!.end(new Error('refused')));
  expect(refusal).toEqual(new Error('refused'));
  expect(shown()).toEqual([guard]);
  act(() => root.unmount());
});
