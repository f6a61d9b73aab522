import { expect, test, vi } from 'vitest';
import { CommunityFixture } from '#src/community/protocol/editions/community.fixture.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { collectForFold, createControlFolder, foldInWorker } from './control-folder.ts';
import type { ControlFoldInput } from './types.ts';

const town = new CommunityFixture(true);
const rename = (name: string) =>
  town.write(town.owner, EDITION.metadata, town.ids.community, JSON.stringify({ name })).opened;
const inputOf = (rumors: ControlFoldInput['rumors']): ControlFoldInput => ({
  communityId: town.communityId,
  owner: town.owner,
  rumors,
  floors: new Map(),
  heldChannels: [],
  nowMs: 1_700_000_000_000,
});
const id = town.ids.community as Parameters<typeof foldInWorker>[0];

test('the worker receives only new rumors, and the page folds if the worker fails', async () => {
  const posted = vi.spyOn(Worker.prototype, 'postMessage');
  const first = rename('Harbour');
  const { editionCount, state } = await foldInWorker(id, inputOf([first]));
  expect([editionCount, state.metadata?.name]).toEqual([1, 'Harbour']);

  const second = rename('Quay');
  const renamed = await foldInWorker(id, inputOf([second, first]));
  expect([renamed.editionCount, renamed.state.metadata?.name]).toEqual([2, 'Quay']);
  expect(posted).toHaveBeenCalledWith(expect.objectContaining({ rumors: [second], follows: 1 }));
  // An unchanged result stays the same object, so nothing renders again.
  expect(await foldInWorker(id, inputOf([first, second]))).toBe(renamed);
  // An entry that was removed no longer counts.
  expect((await foldInWorker(id, inputOf([first]))).state.metadata?.name).toBe('Harbour');

  await runExitResets();
  expect((await foldInWorker(id, inputOf([first, second]))).state).toEqual(renamed.state);

  const withoutWorker = createControlFolder(async () => undefined).fold;
  expect(structuredClone(await withoutWorker(id, inputOf([first, second])))).toEqual(renamed);
});

test('rumors sent by collectForFold are not sent again', async () => {
  const posted = vi.spyOn(Worker.prototype, 'postMessage');
  const [first, second, third] = [rename('Mole'), rename('Pier'), rename('Wharf')];
  const other = town.ids.everyone as typeof id;
  collectForFold(other, town.owner, [first]);
  collectForFold(other, town.owner, [second]);
  const { editionCount, state } = await foldInWorker(other, inputOf([third, second, first]));
  expect([editionCount, state.metadata?.name]).toEqual([3, 'Wharf']);
  expect(posted).toHaveBeenCalledWith(expect.objectContaining({ rumors: [third], follows: 2 }));
});

test('a restarted worker receives all rumors again', async () => {
  const whole = { whole: { headEditions: new Map() } };
  const answers = [{ state: whole, editionCount: 1 }, 'unknown', { state: whole, editionCount: 2 }];
  const ask = vi.fn<Parameters<typeof createControlFolder>[0]>(async (question) =>
    typeof question === 'object' && 'textOf' in question ? undefined : (answers.shift() as never),
  );
  const { fold } = createControlFolder(ask);
  const rumors = [rename('a'), rename('b')];
  await fold(id, inputOf(rumors.slice(0, 1)));
  expect((await fold(id, inputOf(rumors))).editionCount).toBe(2);
  expect(ask).toHaveBeenCalledWith(expect.objectContaining({ rumors, follows: 0 }));
});
