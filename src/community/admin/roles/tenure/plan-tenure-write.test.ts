import { beforeEach, expect, test } from 'vitest';
import { clearControlEditionMemos } from '#src/community/protocol/editions/opened-editions.ts';
import { idOf } from '#src/community/protocol/editions/community.fixture.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { admin, CHANNEL, guest, helper, moderator, owner, RankedTown } from '../ranked-town.fixture.ts';
import { planTenureWrite } from './plan-tenure-write.ts';

beforeEach(clearControlEditionMemos);

/** The admin has renamed the channel and created another one. */
function townOfTheAdmin(): RankedTown {
  const town = new RankedTown();
  town.write(admin, EDITION.channel, CHANNEL, '{"name":"port","private":false}');
  town.write(admin, EDITION.channel, idOf('8'), '{"name":"pier","private":false}');
  return town;
}

const namesIn = (town: RankedTown) => [...town.fold().channels.values()].map(({ name }) => name).sort();

test.each([
  ['stay if another member has sealed them', true, ['pier', 'port']],
  ['are undone if they are not sealed', false, ['square']],
])('when a member loses all roles, the member’s changes %s', (_, isSealed, names) => {
  const town = townOfTheAdmin();
  const plan = planTenureWrite(town.editBy(owner), admin);
  if (isSealed && plan.kind === 'write') town.take(plan.rumor);
  town.grant(admin);
  expect(namesIn(town)).toEqual(names);
  town.write(owner, EDITION.banList, town.ids.banList, JSON.stringify([admin]));
  expect(namesIn(town)).toEqual(names);
});

test('planTenureWrite writes nothing if all changes are sealed, and seals new ones', () => {
  const town = townOfTheAdmin();
  const seal = () => {
    const plan = planTenureWrite(town.editBy(owner), admin);
    if (plan.kind === 'write') town.take(plan.rumor);
    return plan.kind;
  };
  expect([seal(), seal()]).toEqual(['write', 'none']);
  town.write(admin, EDITION.channel, CHANNEL, '{"name":"quay","private":false}');
  expect([seal(), seal()]).toEqual(['write', 'none']);
  town.grant(admin);
  expect(namesIn(town)).toEqual(['pier', 'quay']);
});

test.each([
  ['a member without changes', owner, helper, false, { kind: 'none' }],
  ['a member without a role', owner, guest, false, { kind: 'none' }],
  ['oneself', admin, admin, false, { kind: 'none' }],
  ['the owner', admin, owner, false, { kind: 'none' }],
  ['a member of a higher rank', moderator, admin, false, { kind: 'refuse', reason: 'unsealable' }],
  ['a member of a higher rank, even with force', moderator, admin, true, { kind: 'none' }],
])('planTenureWrite does not seal the changes of %s', (_, actor, member, force, plan) => {
  expect(planTenureWrite(townOfTheAdmin().editBy(actor), member, { force })).toEqual(plan);
});

test('if not all changes fit, planTenureWrite seals deletions and permissions first', () => {
  const town = new RankedTown();
  const idAt = (index: number) => index.toString(16).padStart(64, '0');
  for (let index = 0; index < 98; index++) {
    town.write(admin, EDITION.category, idAt(index), `{"name":"${index}"}`);
  }
  for (let index = 98; index < 600; index++) {
    town.write(admin, EDITION.channel, idAt(index), '{"name":"x","private":false,"deleted":true}');
  }
  const edit = town.editBy(owner);
  expect(planTenureWrite(edit, admin)).toEqual({ kind: 'refuse', reason: 'unsealable' });
  const plan = planTenureWrite(edit, admin, { force: true });
  if (plan.kind === 'write') town.take(plan.rumor);
  town.grant(admin);
  const { categories, channels } = town.fold();
  expect([categories?.size, [...channels.values()].filter(({ deleted }) => deleted).length]).toEqual([1 + 10, 502]);
});
