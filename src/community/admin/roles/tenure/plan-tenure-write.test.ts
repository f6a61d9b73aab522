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
  ['stays, if somebody has vouched for it', true, ['pier', 'port']],
  ['is undone without that', false, ['square']],
])('what a member has decided %s when the member loses all roles', (_, isSealed, names) => {
  const town = townOfTheAdmin();
  const plan = planTenureWrite(town.editBy(owner), admin);
  if (isSealed && plan.kind === 'write') town.take(plan.rumor);
  town.grant(admin);
  expect(namesIn(town)).toEqual(names);
  town.write(owner, EDITION.banList, town.ids.banList, JSON.stringify([admin]));
  expect(namesIn(town)).toEqual(names);
});

test('sealing the same again writes nothing, and something new is added', () => {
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
  ['who has decided nothing', owner, helper, false, { kind: 'none' }],
  ['without a role', owner, guest, false, { kind: 'none' }],
  ['oneself', admin, admin, false, { kind: 'none' }],
  ['the owner', admin, owner, false, { kind: 'none' }],
  ['who ranks higher', moderator, admin, false, { kind: 'refuse', reason: 'unsealable' }],
  ['who ranks higher, as well as it can be done', moderator, admin, true, { kind: 'none' }],
])('%s: nothing is sealed', (_, actor, member, force, plan) => {
  expect(planTenureWrite(townOfTheAdmin().editBy(actor), member, { force })).toEqual(plan);
});

test('with more decisions than fit, deletions and rights come first', () => {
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
